// Microsoft's loop over arrays and over objects with begin() and end(): what it goes over lives as long as it does.
// RUN: %run -k test -o "-w -x vuz++ -Wf,--opencl=0,--microsoft,--microsoft_version=1400" %s i32[5]:0 | FileCheck %s
// CHECK: i32[]:543,6,1,13,14
static int ended;
struct numbers {
  int last;
  struct place {
    int at;
    bool operator!=(const place &other) const { return at != other.at; }
    place &operator++() { ++at; return *this; }
    int operator*() const { return at; }
  };
  numbers(int last) : last(last) { }
  ~numbers() { ++ended; }
  place begin() const { place p = {0}; return p; }
  place end() const { place p = {last}; return p; }
};

template <class T> int sum(const T &all) {
  int result = 0;
  for each (int x in all) if (x != 2) result += x;
  return result;
}

extern "C" void test(int *out) {
  int table[3][2] = {{1, 2}, {3, 4}, {5, 6}};
  for each (int (&row)[2] in table)
    for each (int x in row) out[0] = out[0] * 3 + x;
  int x;
  for each (x in numbers(9)) {
    if (x == 4) break;
    out[1] += x + ended;
  }
  out[2] = ended;
  out[3] = sum(numbers(6));
  for each (int &x in table[1]) x *= 2;
  out[4] = table[1][0] + table[1][1];
}
