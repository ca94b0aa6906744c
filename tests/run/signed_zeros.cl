// RUN: for o in -O0 -O2; do %run -k k -o "-w -Dcl_khr_fp64=1 $o" %s f64[]:-0.0,1,-0.0,5 f32[]:-0.0,1,-0.0,5; done \
// RUN:   | FileCheck %s
// CHECK: f64[]:-0,1,-0,-0
// CHECK: f32[]:-0,1,-0,-0
// CHECK: f64[]:-0,1,-0,-0
// CHECK: f32[]:-0,1,-0,-0
kernel void k(global double *p, global float *q) {
  p[3] = fma(p[0], p[1], p[2]);
  q[3] = fma(q[0], q[1], q[2]);
}

// Odd functions keep the zero's sign.
// RUN: for t in host gpus; do %run -t $t -k odd -o -Dcl_khr_fp64=1 %s f32[16]:1 f32:-0; done \
// RUN:   | FileCheck --check-prefix ODD %s
// ODD-COUNT-2: f32[]:-0,-0,-0,-0,-0,-0,-0,-0,-0,-0,-0,-0,-0,-0,-0,-0
kernel void odd(global float *o, float x) {
  const float all[] = {sin(x),   tan(x),   asin(x),   atan(x),   sinh(x), tanh(x),  asinh(x), atanh(x),
                       sinpi(x), tanpi(x), asinpi(x), atanpi(x), cbrt(x), expm1(x), log1p(x), erf(x)};
  for (int i = 0; i < 16; ++i) o[i] = all[i];
}
