// Multiplications take the place of divisions: by constants on GPUs, which divide no more exactly, and where the program
// allows reciprocals.
// RUN: %ir --march=gpu %s > gpu.ll; %ir --march=%host %s > host.ll
// RUN: %opt -t Deverel gpu.ll | FileCheck --check-prefix=GPU %s
// RUN: %opt -t Deverel -o -fdiv2fmul=0 gpu.ll | FileCheck --check-prefix=EXACT %s
// RUN: %opt -t Deverel -o -cl-fp32-correctly-rounded-divide-sqrt gpu.ll | FileCheck --check-prefix=PRECISE %s
// RUN: %opt host.ll | FileCheck --check-prefix=EXACT %s
// RUN: %opt -o -cl-unsafe-math-optimizations host.ll | FileCheck --check-prefix=UNSAFE %s
// RUN: %run -k chain -o -cl-unsafe-math-optimizations %s f32[3]:0 f32:8 f32:2 | FileCheck --check-prefix=CHAIN %s
// RUN: ZOR_OPENCL_SPIR=1 %run -t deverel -k ratio -o '-O0 -cl-fp32-correctly-rounded-divide-sqrt' %s f32[]:3,7 \
// RUN:   | FileCheck --check-prefix=ROUNDED %s

// GPU-LABEL: define {{.*}}@__OpenCL_constants_kernel
// GPU: fmul float %x, 0x3FD5555560000000
// The reciprocals of 0 and 3e38 aren't normal numbers.
// GPU-COUNT-2: fdiv float
// GPU: ret void
// EXACT-LABEL: define {{.*}}@__OpenCL_constants_kernel
// EXACT-NOT: fmul float %x, 0x3FD5555560000000
// EXACT: fdiv float
// PRECISE-LABEL: define {{.*}}@__OpenCL_constants_kernel
// PRECISE-NOT: fmul
// PRECISE: call float @__zoril_div_precise_f32(float {{.*}}%x, float {{.*}}3.0
kernel void constants(global float *o, float x) {
  o[0] = x / 3.0f;
  o[1] = x / 0.0f;
  o[2] = x / 3e38f;
}

// UNSAFE-LABEL: define {{.*}}@__OpenCL_loop_stub
// UNSAFE: fdiv
// UNSAFE-NOT: fdiv
// UNSAFE: = phi
// UNSAFE-NOT: fdiv
// UNSAFE-LABEL: define {{.*}}@__OpenCL_two_stub
// UNSAFE: fdiv
// UNSAFE-NOT: fdiv
kernel void loop(global float *o, global const float *x, float s, int n) {
  for (int i = 0; i < n; ++i) o[i] = x[i] / s;
}

kernel void two(global float *o, float a, float b, float y) { o[0] = a / y + b / y; }

// A divisor that is such a division itself.
// UNSAFE-LABEL: define {{.*}}@__OpenCL_chain_stub
// CHAIN: f32[]:1.5,1.25,1.75
kernel void chain(global float *o, float a, float b) {
  const float y = a / b;
  o[0] = 3 / b;
  o[1] = 5 / y;
  o[2] = 7 / y;
}

// Exact where that is asked for, though nothing else is done to SPIR here.
// ROUNDED: f32[]:0.42857143,7
kernel void ratio(global float *x) { x[0] /= x[1]; }
