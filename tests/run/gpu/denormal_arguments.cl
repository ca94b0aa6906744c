// To GPUs, denormal floats are zeros, those in functions of the library, too: the logarithm was no number.
// RUN: %run -t gpus %s f32[]:1e-40 f32[4]:9 | FileCheck %s
// CHECK: f32[]:-inf,-inf,-inf,inf
kernel void k(global float *x, global float *to) {
  to[0] = log(*x), to[1] = log2(*x), to[2] = log10(*x), to[3] = lgamma(*x);
}
