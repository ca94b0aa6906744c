// Work-items of a wave take locks from each other, in any form that people write.
// RUN: %run -t gpus -g 8 -l 8 %s i32[8]:0 i32[8]:0 | FileCheck %s
// CHECK: i32[]:3280,28,8,8,8,16,8,36
kernel void k(global int* o, volatile global int* locks) {
  const int i = get_global_id(0);
  local int own, count;
  if (!i) own = count = 0;
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int done = 0; !done;)
    if (!atomic_cmpxchg(locks, 0, 1)) {
      o[0] = o[0] * 3 + 1;
      atomic_xchg(locks, 0);
      done = 1;
    }
  while (atomic_xchg(locks + 4, 1)) {}
  locks[4] = 0;
  while (atomic_xchg(&locks[1 + i % 2], 1)) {}          // a lock for each half
  o[2 + i % 2] += 2;
  for (int n = 0; n < i; ++n) atomic_inc(o + 1);
  mem_fence(CLK_GLOBAL_MEM_FENCE);
  locks[1 + i % 2] = 0;
  for (;;)                                               // one within the other
    if (!atomic_cmpxchg(&own, 0, i + 1)) {
      ++count;
      while (atomic_cmpxchg(locks + 3, 0, 1)) {}
      if (i & 1) {
        o[4]++;
        atomic_xchg(locks + 3, 0);
      } else {
        o[4]++;
        o[5] += 4;
        atomic_xchg(locks + 3, 0);
      }
      atomic_xchg(&own, 0);
      break;
    }
  barrier(CLK_LOCAL_MEM_FENCE | CLK_GLOBAL_MEM_FENCE);
  if (!i) o[6] = count;
  atomic_add(o + 7, i + (i > 0) + (i == 7));
}
