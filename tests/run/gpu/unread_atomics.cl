// Atomics of local memory whose results nobody reads.
// RUN: %run -t gpus -g 4 -l 4 %s i32[4]:0 | FileCheck %s
// CHECK: i32[]:5,7,2,3
kernel void f(global int* o) {
  local int l[4];
  int i = get_local_id(0);
  l[i] = i;
  barrier(CLK_LOCAL_MEM_FENCE);
  if (!i) atomic_cmpxchg(&l[1], 1, 7), atomic_xchg(&l[0], 5);
  barrier(CLK_LOCAL_MEM_FENCE);
  o[i] = l[i];
}
