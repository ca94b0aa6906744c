// Calls of small inline functions become what the functions do. What can't be replaced stays a call, with its function.
// RUN: %fe --il --remarks --no_wrap_diagnostics --diag_suppress=177,826 --relax %s 2>&1 | FileCheck %s --implicit-check-not='function gone'
// RUN: %fe --il --no_inlining --relax %s | FileCheck %s --check-prefix=CALLS
// RUN: %fe --il --debuginfo --remarks --no_wrap_diagnostics --relax %s 2>&1 | FileCheck %s --check-prefixes=CALLS,DEBUG
// DEBUG-DAG: remark: function "gone_square" cannot be inlined
// CALLS: function gone_square: inline int (int)
// CALLS: expr (p[0] = gone_square((a + 1)))

// CHECK-DAG: remark: function "sum" cannot be inlined
// CHECK-DAG: remark: function "with_block" cannot be inlined
// CHECK-DAG: remark: call of function "repeat" {{.*}}cannot be inlined

int other(void);
inline int gone_square(int x) { return x * x; }
inline void gone_if(global int *p, int n) {
  if (n > 2) p[1] = n;
  else p[2] = n;
}
static inline int gone_both(int x) { return gone_square(x) + gone_square(3); }
static inline int gone_steps(int x) {
  int y = 2 * x;
  y += x;
  return y;
}
static inline void gone_unused(int x) {}
inline int repeat(int n) {
  int i, s = 0;
  for (i = 0; i < n; ++i) s += i;
  return s;
}
int sum(int n, ...);
inline int sum(int n, ...) { return n; }
inline int with_block(int i) {
  for (int j = 0; j < i; ++j) i -= j;
  return i;
}
inline int later(int x);
inline int pointed_to(int x) { return x; }
inline int factorial(int n) { return n < 2 ? 1 : n * factorial(n - 1); }

// CHECK: function repeat:
// CHECK: function sum:
// CHECK: function with_block:
// CHECK: function later:
// CHECK: function pointed_to:
// CHECK: function factorial:
// CHECK: (n * factorial((n - 1)))
// CHECK: function {{.*}}k{{.*}}: kernel
kernel void k(global int *p, int a) {
  // CHECK: expr (p[0] = ((a + 1) * (a + 1)))
  p[0] = gone_square(a + 1);
  // The argument is computed once.
  // CHECK-NEXT: expr (p[0] = ((<unnamed> = other()) , (<unnamed> * <unnamed>)))
  p[0] = gone_square(other());
  // CHECK-NEXT: block
  // CHECK-NEXT: expr (p[1] = 3)
  gone_if(p, 3);
  // CHECK: if (a > 2)
  // CHECK: else expr (p[2] = a)
  gone_if(p, a);
  // CHECK: expr (p[0] = ((a * a) + 9))
  p[0] = gone_both(a);
  // CHECK-NEXT: expr (p[0] = (((<unnamed> = (2 * a)) , (<unnamed> += a)) , <unnamed>))
  p[0] = gone_steps(a);
  // CHECK-NEXT: block
  // CHECK-NEXT: expr {{.*}}other()
  gone_unused(other());
  // CHECK: for (<unnamed> < a)
  repeat(a);
  // CHECK: expr (p[0] = repeat(a))
  p[0] = repeat(a);
  p[0] = sum(1, 2) + with_block(a) + factorial(a);
  // CHECK: later(1)
  p[0] = later(1);
  int (*pointer)(int) = pointed_to;
}
inline int later(int x) { return x; }
