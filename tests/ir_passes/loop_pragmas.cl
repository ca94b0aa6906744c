// What a program says about unrolling holds, whatever the loop's size; for one of unknown length it doesn't.
// RUN: %ir --march=gpu %s > k.ll; %opt -t Deverel k.ll 2> log | FileCheck %s; FileCheck %s --check-prefix LOG < log
kernel void by_four(global uint *p) {
#pragma unroll 4
  for (int i = 0; i < 100; ++i) {
    p[i] = p[i + 200] / 7;
#define MORE(n) p[i + n] ^= p[i + n + 1000] * p[n];
#define MORE4(n) MORE(n + 300) MORE(n + 500) MORE(n + 700) MORE(n + 900)
    MORE4(1) MORE4(2) MORE4(3) MORE4(4) MORE4(5) MORE4(6) MORE4(7) MORE4(8) MORE4(9) MORE4(10) MORE4(11)
  }
}
// CHECK-LABEL: define {{.*}}@__OpenCL_by_four_kernel
// CHECK-COUNT-4: udiv i32 {{.*}}, 7
// CHECK-NOT: udiv
// CHECK: br i1
// CHECK-LABEL: define {{.*}}@__OpenCL_not_at_all_kernel
// CHECK-COUNT-1: udiv
// CHECK-NOT: udiv
// CHECK-LABEL: define {{.*}}@__OpenCL_unknown_kernel
// CHECK-COUNT-1: udiv
// CHECK-NOT: udiv
// CHECK-LABEL: define {{.*}}@__OpenCL_completely_kernel
// CHECK-COUNT-30: udiv
// CHECK-LABEL: define {{.*}}@__OpenCL_left_early_kernel
// CHECK-COUNT-30: udiv
kernel void not_at_all(global uint *p) {
#pragma unroll 1
  for (int i = 0; i < 4; ++i) p[i] /= 7;
}
kernel void unknown(global uint *p, int n) {
#pragma unroll 4
  for (int i = 0; i < n; ++i) p[i] /= 7;
}
kernel void completely(global uint *p) {
#pragma unroll
  for (int i = 0; i < 30; ++i) p[i] /= i + 3;
}
kernel void left_early(global uint *p) {
#pragma unroll
  for (int i = 0; i < 30; ++i) {
    if (p[i] == 5) break;
    p[i] /= i + 3;
  }
}
kernel void single_round(global uint *p, int n) {
#pragma unroll
  for (int i = n & 7; i < 8; i += 8) p[i] /= 7;
}
// LOG-NOT: LOOP
// LOG: LOOP UNROLL: pragma unroll (line [[#@LINE+4]]) ignored because this loop is dead and deleted.
kernel void dead(global uint *p) {
  uint x = 0;
#pragma unroll 4
  for (int i = 0; i < 100; ++i) x += p[i];
}
