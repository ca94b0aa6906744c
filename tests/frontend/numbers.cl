// Constants are rounded once, and those too small for their type are 0. A quotient of complex numbers is right for as
// long as it is in range, whoever computes it.
// RUN: %run -o '-w -Dcl_khr_fp64=1' -g 1 -l 1 %s u32[5]:0 f32[]:1e20,0,1e-30,0,3e38,0 | FileCheck %s
// RUN: %run -t gpus -o '-w -Dcl_khr_fp64=1' -g 1 -l 1 %s u32[5]:0 f32[]:1e20,0,1e-30,0,3e38,0 | FileCheck %s
// CHECK:      u32[]:1568669697,1065353217,0,0,1065353216
// CHECK-NEXT: f32[]:1,0,1,0,1,0
constant float product = 1e-30f * 1e-30f;
constant double _Complex ratio = (3e200 + 4e200i) / (3e200 + 4e200i);
kernel void k(global uint *o, global float* p) {
  o[0] = as_uint((float)0x1000001000000001L);
  o[1] = as_uint(1.00000017881393432617187499f);
  o[2] = as_uint(product);
  o[3] = as_uint(1e-50f);
  o[4] = as_uint((float)(__real ratio + __imag ratio));
  for (int i = 0; i < 3; ++i) {
    float _Complex a = p[2 * i] + p[2 * i] * 1.0fi, c = a / a;
    p[2 * i] = fabs(__real c - 1) < 1e-6f;
    p[2 * i + 1] = __imag c;
  }
}
