// Real numbers become complex ones only where nothing else takes them, and the other way round.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0" %s i32[9]:0 | FileCheck %s
// CHECK: i32[]:1,1,2,3,1,2,1,2,1
static int f(double) { return 1; } static int f(double __complex__) { return 2; }
static int g(float __complex__) { return 3; } static int g(void *) { return 4; } static int g(...) { return 5; }
static int h(char) { return 1; } static int h(float __complex__) { return 2; }
static int k(float __complex__) { return 1; } static int k(double __complex__) { return 2; }
struct V { V(int) { } }; static int n(V) { return 1; } static int n(double __complex__) { return 2; }
extern "C" void test(int *o) {
  double __complex__ c = 1.0;
  float __complex__ e = 2.0f;
  int all[] = {f(1), f(1.5f), f(c), g(3), h(5), f(e), k(e), n(3), h(2.5)};
  for (int i = 0; i < 9; ++i) o[i] = all[i];
}
