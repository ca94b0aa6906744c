// "static" of a kernel's local variables makes no difference: each work-group has its own.
// RUN: %run -t host -g 8 -l 4 -o -Wf,--relax %s i32[]:1,2,3,4,5,6,7,8 | FileCheck %s
// RUN: %run -t gpus -g 8 -l 4 -o -Wf,--relax %s i32[]:1,2,3,4,5,6,7,8 | FileCheck %s
// CHECK: i32[]:3,4,5,2,11,12,13,10
kernel void k(global int* x) {
  static local int a[4], first;
  int i = get_global_id(0), l = get_local_id(0);
  if (!l) first = x[i];
  a[l] = x[i];
  barrier(CLK_LOCAL_MEM_FENCE);
  x[i] = a[(l + 1) & 3] + first;
}
