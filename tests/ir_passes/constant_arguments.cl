// A function is inlined early when a call in it can use the caller's constant.
// RUN: %ir --march=gpu %s > k.ll; %opt -t Deverel k.ll | FileCheck %s
// RUN: %run -t gpus -k square %s 'f32[]:3' | FileCheck --check-prefix=SQUARE %s
float power(float x, float e) { return pow(x, e); }
float power_of(float e, float x) { return power(x, e); }

// CHECK-LABEL: define {{.*}}@__OpenCL_square_kernel
// CHECK-NOT: {{br|call}}
// CHECK: fmul float %{{.*}}
// CHECK-NEXT: store
// SQUARE: f32[]:9
kernel void square(global float *o) { o[0] = power_of(2.0f, o[0]); }

// What GPUs have an instruction for costs little, so that this loop is unrolled, and loads of four numbers are left.
// CHECK-LABEL: define {{.*}}@__OpenCL_rounds_kernel
// CHECK-NOT: {{br|load float}}
// CHECK: ret void
kernel void rounds(global float *o, global const float *p) {
  float a = 0, b = 1, c = 2, d = 3;
  for (int i = 0; i < 12; ++i) a = fma(a, p[i], b), b = fma(b, p[i], c), c = fma(c, p[i], d), d = fma(d, p[i], a);
  o[0] = a + b + c + d;
}
