// With -cl-mad-enable a product and a sum are the chip's fastest instruction for both. Infinity times 0 stays no number.
// RUN: %run -v -t deverel -o -cl-mad-enable %s f32[]:3,inf f32:2 f32:0 | FileCheck %s
// CHECK-NOT: {{v_(mul|fma|mad_legacy)_f32}}
// CHECK: v_mad_f32
// CHECK-NOT: {{v_(mul|fma|mad_legacy)_f32}}
// CHECK: f32[]:-4,{{-?}}nan
kernel void k(global float* x, float a, float b) {
  x[0] = a - x[0] * a;
  x[1] = a - x[1] * b;
}
