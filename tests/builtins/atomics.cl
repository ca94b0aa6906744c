// Atomic functions on the host; each gives the old value.
// RUN: %run -g 8 -l 8 %s i32[]:0,5,-3,100,7,15,0,0 u32[]:4294967295,9 f32[]:1.5 'i32[4]:0' | FileCheck %s
// CHECK: i32[]:28,-3,-3,107,0,15,8,42
// CHECK: u32[]:1,4294967295
// CHECK: f32[]:2.5
// CHECK: i32[]:28,42,5,0
kernel void k(global int* p, global uint* u, global float* f, global int* old) {
  const int i = get_global_id(0);
  local int sum;
  if (i == 0) sum = 0;
  barrier(CLK_LOCAL_MEM_FENCE);
  atomic_add(p, i), atomic_min(p + 1, -3), atomic_sub(p + 2, 0), atomic_max(p + 3, 100 + i), atomic_and(p + 4, i);
  atomic_or(p + 5, i), atomic_inc(p + 6), atomic_cmpxchg(p + 7, 0, 42), atomic_add(&sum, i);
  barrier(CLK_LOCAL_MEM_FENCE);
  if (i == 0) {
    atomic_min(u, 1u), atomic_max(u + 1, 4294967295u), atomic_xchg(f, 2.5f);
    old[0] = atomic_dec(&sum), old[1] = atomic_xor(p + 7, 0), old[2] = 5;
  }
}
