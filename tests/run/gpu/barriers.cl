// Groups of more than one wave: no access moves past a barrier.
// RUN: for t in host gpus; do %run -t $t -o -w -k sums -g 130 -l 130 %s i32[3]:0; done | FileCheck --check-prefix SUMS %s
// SUMS-COUNT-2: i32[]:1,66,130
kernel void sums(global int* out) {
  local int t[130];
  const int i = get_local_id(0);
  t[i] = 1;
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int step = 1; step < 130; step *= 2) {
    int other = i >= step ? t[i - step] : 0;
    barrier(CLK_LOCAL_MEM_FENCE);
    t[i] += other;
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  if (i % 65 == 0) out[i / 65] = t[i];
  if (i == 129) out[2] = t[i];
}

// A load whose value is used only behind the barrier, and only on one way, stays in front of it.
// RUN: %run -t gpus -o -w -k locals -g 128 -l 128 %s i32[4]:0 i32:1 | FileCheck --check-prefix LOADS %s
// RUN: %run -t gpus -o -w -k globals -g 128 -l 128 %s i32[4]:0 i32:1 i32[128]:0 | FileCheck --check-prefix LOADS %s
// LOADS: i32[]:127,95,63,31
#define REVERSE(FENCE)               \
  const int i = get_local_id(0);     \
  t[i] = i;                          \
  barrier(FENCE);                    \
  int v = t[127 - i];                \
  barrier(FENCE);                    \
  if (n) {                           \
    t[i] = 1000;                     \
    if (i % 32 == 0) out[i / 32] = v; \
  }
kernel void locals(global int* out, int n) {
  local int t[128];
  REVERSE(CLK_LOCAL_MEM_FENCE)
}
kernel void globals(global int* out, int n, global int* t) { REVERSE(CLK_GLOBAL_MEM_FENCE) }

// What the host writes meanwhile, volatile reads see: each time round, and each in its order.
// RUN: for t in host gpus "gpus -w"; do %run -t $t -k waits -g 65 -l 65 %s late:i32[]:5,6,7 i32[2]:0; done \
// RUN:   | FileCheck --check-prefix WAITS %s
// WAITS-COUNT-3: i32[]:11,17
kernel void waits(volatile global const int* flags, global int* out) {
  const int i = get_local_id(0), early = flags[0];
  barrier(CLK_GLOBAL_MEM_FENCE);
  while (!flags[1]) {}
  const int first = flags[0];
  while (!flags[i % 2 + 1]) {}
  if (i < 2) out[i] = first + flags[i + 1] + i * flags[0] + (early && early != first);
}
