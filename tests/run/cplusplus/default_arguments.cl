// Default arguments that a function's type brings along, also where an attribute makes the type one of its own; and of
// functions that return functions.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0 -Wf,--c++11" %s i32[5]:0 | FileCheck %s
// CHECK: i32[]:4,14,14,4,25
int by(int *a, int b = 3) { return *a + b; }
typedef __typeof__(by) By;
By more __attribute__((nonnull));
int more(int *a, int b) { return *a + b + 10; }
int next(int x) { return x + 1; }
int (*made(int x = 4, int = 1))(int) { return x == 4 ? next : 0; }
int twice(int x = 1, int (*f(int))(int) = 0, int y = 24) { return x + y; }
extern "C" void test(int *o) {
  int one = 1;
  By *pointer __attribute__((warn_unused_result)) = by, &reference = more;
  o[0] = pointer(&one);
  o[1] = more(&one);
  o[2] = reference(&one);
  o[3] = made()(3);
  o[4] = twice();
}
