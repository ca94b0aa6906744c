// What optimisation must not change: a quotient of doubles that becomes a float, an even root of a zero of either sign ...
// RUN: for t in host gpus; do %run -t $t -k numbers -o '-w -Dcl_khr_fp64=1' %s i32[1]:0 f32[]:7,-0.0; done | FileCheck %s
// CHECK: i32[]:1075139925
// CHECK-NEXT: f32[]:7,inf
// CHECK-NEXT: i32[]:1075139925
// CHECK-NEXT: f32[]:7,inf
kernel void numbers(global int* o, global float* f) {
  o[0] = as_int((float)((double)f[0] / 3));
  f[1] = 1 / rootn(f[1], 2);
}

// ... and memory that is reached through pointers into two address spaces.
// RUN: %run -k sum -o '-w -Dcl_khr_fp64=1' %s i32[2]:5,0 i32:3 | FileCheck --check-prefix SUM %s
// SUM: i32[]:8,21
int add(int* p, global int* g, int n) {
  int s = 0;
  for (int i = 0; i < n; ++i) {
    *p += 1;
    s += g[0];
  }
  return s;
}
#ifndef __GPU__
kernel void sum(global int* g, int n) { g[1] = add((int*)g, g, n); }
#endif
