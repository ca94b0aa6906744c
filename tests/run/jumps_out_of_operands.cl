// GNU's statement expressions may leave the function, or go on with the loop, from an operand that not every run needs.
// RUN: for l in 0 3; do %run -o -O$l %s i32[]:0,3,5,-2,0,0,0,0 | FileCheck %s; done
// RUN: %run -t gpus %s i32[]:0,3,5,-2,0,0,0,0 | FileCheck %s
// CHECK: i32[]:0,3,5,-2,8,77,-2,22
#define TRY(x) ({ int result = (x); if (result < 0) return result; result; })
#define OR_ELSE(x, jump) ((x) ? (x) : ({ jump; 0; }))

int sum(int a, int b) { return TRY(a) + TRY(b); }
int chosen(int a) { return 1 + OR_ELSE(a, return 77); }
int skipped(int n) {
  int result = 0;
  for (int i = 0; i < n; ++i) {
    result += i == 2 ? ({ continue; 0; }) : i;
    i > 4 && ({ break; 1; });
  }
  return result;
}
int left(void) {
  while (({ return 9; 1; })) ;
  return 0;
}
void stop(global int* p) {
  p[0] ? ({ return; 0; }) : 0;
  p[4] = sum(p[1], p[2]);
}

kernel void test(global int* p) {
  stop(p);
  p[5] = chosen(p[0]);
  p[6] = sum(p[1], p[3]);
  p[7] = skipped(9) + left();
}
