// Neighbours in memory share the work of finding them, where an int can't overflow before it is extended.
// RUN: %ir --march=gpu-64 %s > k.ll; %opt -w -t Deverel k.ll | FileCheck %s
// RUN: %run -w -t gpus -k eight %s 'f32[]:0' 'f32[]:9,1,2,3,4,5,6,7,8' i32:1 | FileCheck --check-prefix=EIGHT %s
// RUN: %run -w -t gpus -k rows -g 3,2 %s 'i32[6]:0' 'i32[]:1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20' i32:5 \
// RUN:   | FileCheck --check-prefix=ROWS %s

// CHECK-LABEL: define {{.*}}@__OpenCL_eight_kernel
// CHECK: sext
// CHECK-NOT: {{sext|add .*i32}}
// CHECK: ret void
// EIGHT: f32[]:36
kernel void eight(global float *o, global float *p, int i) {
  o[0] = p[i] + p[i + 1] + p[i + 2] + p[i + 3] + p[i + 4] + p[i + 5] + p[i + 6] + p[i + 7];
}

// Two rows, each found once.
// CHECK-LABEL: define {{.*}}@__OpenCL_rows_kernel
// CHECK-COUNT-2: getelementptr i32, i32 addrspace(1)* %in, i64
// CHECK-NOT: getelementptr i32, i32 addrspace(1)* %in,
// CHECK: ret void
// ROWS: i32[]:18,22,26,38,42,46
kernel void rows(global int *out, global const int *in, int w) {
  int x = (int)get_global_id(0) + 1, y = (int)get_global_id(1) + 1;
  out[(y - 1) * 3 + x - 1] = in[(y - 1) * w + x - 1] + in[(y - 1) * w + x + 1] + in[y * w + x - 1] + in[y * w + x + 1];
}

// An unsigned index starts again at 0, and an int that others make of a long one may overflow.
// CHECK-LABEL: define {{.*}}@__OpenCL_wraps_kernel
// CHECK: add i32 %i, 1
// CHECK: ret void
kernel void wraps(global int *p, uint i) { p[i] = p[i + 1]; }
