// An array whose places are known once its loops are unrolled lies in registers.
// RUN: %ir --march=gpu %s > k.ll; %opt -t Deverel k.ll | FileCheck %s
// CHECK-LABEL: define {{.*}}@__OpenCL_rounds_kernel
// CHECK-NOT: alloca
kernel void rounds(global int *p) {
  int v[48];
#pragma unroll
  for (int i = 0; i < 48; ++i) v[i] = p[i];
#pragma unroll
  for (int round = 0; round < 4; ++round)
#pragma unroll
    for (int i = 0; i < 48; ++i) v[i] *= v[(i * 7 + 1) % 48] + round;
#pragma unroll
  for (int i = 0; i < 48; ++i) p[i] = v[i];
}
