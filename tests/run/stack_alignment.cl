// Accesses to images work on stacks that are aligned to less than their variables want. Of two functions, one of
// which calls the other, one has such a stack.
// RUN: %run -o "-O0 -stack-alignment=8" %s f32image1d[1]:1,2,3,4 f32:0 f32[2]:0 | FileCheck %s
// CHECK: f32[]:1,2
constant sampler_t linear = CLK_FILTER_LINEAR | CLK_ADDRESS_CLAMP_TO_EDGE;
__attribute__((noinline)) void inner(read_only image1d_t image, float x, global float* out) {
  out[1] = read_imagef(image, linear, x).y;
}
__attribute__((noinline)) void outer(read_only image1d_t image, float x, global float* out) {
  out[0] = read_imagef(image, linear, x).x;
  inner(image, x, out);
}
kernel void k(read_only image1d_t image, float x, global float* out) { outer(image, x, out); }
