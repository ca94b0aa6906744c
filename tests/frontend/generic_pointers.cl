// In OpenCL 2.0 a pointer or reference without an address space takes those to global and local memory, but not to
// constant memory. On GPUs, a pointer to a pointer never changes what the inner one points to.
// RUN: %run -o '-w -cl-std=CL2.0' %s i32[]:4 | FileCheck %s
// CHECK: i32[]:5
// RUN: %run -o '-w -cl-std=CL2.0 -x vuz++' %s i32[]:4 | FileCheck --check-prefix=REFERENCES %s
// REFERENCES: i32[]:16
// RUN: (! %fe --opencl=2.0 --march=x86-64 -DWRONG %s 2>&1) | FileCheck --check-prefix=REFUSED %s
// REFUSED: cannot be used to initialize
// RUN: echo 'int f(local int **p) { return **p; } int g(global int *x) { return f(&x); }' > %t
// RUN: ! %fe --march=gpu %t
// RUN: %fe --march=x86-64 -D__CPU__=1 %t
constant int c = 1;
kernel void k(global int *o) {
  local int l[1];
  l[0] = 1;
  int *p = o, *q = l;
  p[0] += q[0];
  local int m[1][2];
  int (*row)[2] = m;
  row[0][1] = row != m;
  p[0] += m[0][1];
#ifdef __cplusplus
  const int &same = *o;                  // no copy
  int &changed = *o;
  changed += 3;
  p[0] += same;
#endif
#ifdef WRONG
  const int *r = &c;
#endif
}
