// What no registers can hold stays in memory. The array's start goes into the load there, whatever the index is.
// RUN: %run -t gpus -g 4 -l 4 %s i32[]:0,499,7,250 | FileCheck %s
// RUN: %run -v -t deverel -g 4 -l 4 %s i32[]:0,499,7,250 | FileCheck --check-prefix=CODE %s
// CHECK: i32[]:5,1502,26,755
// CODE: buffer_load_dword {{.*}} offset:
kernel void root(global int* x) {
  const int i = get_global_id(0);
  int a[500];
#pragma unroll 1
  for (int k = 0; k < 500; ++k) a[k] = 3 * k + 5;
  x[i] = a[x[i]];
}
