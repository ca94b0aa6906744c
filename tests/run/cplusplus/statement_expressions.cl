// Statement expressions before a constructor's body.
// RUN: %run -k test -o "-w -Wf,--opencl=0,--g++" %s i32[3]:0 | FileCheck %s
// CHECK: i32[]:6,12,7
struct Base { int sum; Base(int n) : sum(({ int s = 0; for (int i = 1; i <= n; ++i) s += i; s; })) {} };
template <class T> struct Twice : Base {
  T value;
  Twice(T n) : Base(n), value(({ T both = sum; switch (n) { case 3: both *= 2; } both; })) { goto end; value = 0; end:; }
};
extern "C" void test(int *out) {
  struct Local { int next; Local(int n) : next(({ int m = n; m + 1; })) {} } local(6);
  Twice<int> twice(3);
  out[0] = twice.sum; out[1] = twice.value; out[2] = local.next;
}
