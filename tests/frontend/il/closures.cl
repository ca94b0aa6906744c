// A closure is an object of a class with a member for each variable that it keeps.
// RUN: %fe --c++11 --no_warnings --il-read %s | FileCheck %s

struct P { int n; int get() { int k = 2; return [this, k] { return n + k; }(); } };

// CHECK: function f: int (int, int)
int f(int a, int b) {
  // CHECK: variable: "g", nonconstant aggregate:
  // CHECK-NEXT: dynamic-init:
  // CHECK-NEXT: expression: (ref-& b)
  // CHECK-NEXT: dynamic-init:
  // CHECK-NEXT: expression: a
  auto g = [=, &b](int x) { b = 2; return x + a; };
  // CHECK: variable: "h", nonconstant aggregate:
  // CHECK-NEXT: dynamic-init:
  // CHECK-NEXT: expression: a
  // CHECK-NOT: dynamic-init:
  // CHECK: block
  auto h = [=] { return [&](float y) -> float { return a + y; }(1); };
  // CHECK: return ((int)(((float)<unnamed>::operator()(g, 3)) + <unnamed>::operator()(h)))
  return g(3) + h();
}
kernel void k(global int *out, int n) {
  local int l;
  // CHECK: variable: "s", nonconstant aggregate:
  // CHECK-NEXT: dynamic-init:
  // CHECK-NEXT: expression: out
  // CHECK-NEXT: dynamic-init:
  // CHECK-NEXT: expression: (* l)
  auto s = [=] { out[0] = l; };
  s();
  out[1] = f(n, 1);
  P p = {n};
  out[2] = p.get();
}
