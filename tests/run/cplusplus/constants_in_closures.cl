// A constant around a closure is known in it, also where it must be one; its address is that of the object.
// RUN: for l in 0 3; do %run -o "-x vuz++ -w -O$l -Wf,--c++11" %s i32[5]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:1,20,10,7,7
int get(const int &r) { return r; }
kernel void test(global int *o) {
  const int n = 3, k = 4;
  int v = 5;
  const int *q = &n;
  o[0] = [&] { return &n == q; }();
  o[1] = [=] { int a[n]; a[n - 1] = n + v; return a[2] + sizeof a; }();
  o[2] = [&] { const int *p = &n; return [=] { return *p + get(k) + n; }(); }();
  o[3] = [] { return n + k; }();
  o[4] = [=] { switch (v - *&k) { case k: return 6; case k - n: return 7; } return 8; }();
}
