// Microsoft's properties: ++ and --, before and behind them, give what they give of variables.
// RUN: %run -o "-x vuz++ -Wf,--microsoft" %s i32[9]:0 | FileCheck %s
// CHECK: i32[]:4,6,6,4,2,4,4,8,5
struct S {
  int cells[2], gets;
  int get(int i) { ++gets; return cells[i]; }
  int put(int i, int value) { return cells[i] = value; }
  __declspec(property(get = get, put = put)) int x[];
  int &last() { return cells[1]; }
  void set_last(int value) { cells[1] = value; }
  __declspec(property(get = last, put = set_last)) int y;
};
kernel void k(global int* o) {
  S s = {{4, 7}};
  int i = 0;
  o[0] = s.x[i++]++;
  o[1] = --s.x[i];
  o[2] = s.x[i--]--;
  o[3] = s.x[i + 1]-- - 1;
  o[4] = s.gets / 2;
  o[5] = s.cells[1];
  o[6] = s.y++;
  (s.y) = 7;
  o[7] = ++(s.x[1]);
  (s.x[1])++, (s.x[1]) -= 4;
  o[8] = (s.y);
}
