// More sums, and what is added to them, than a lane has registers: some of it is computed again in each round, for private
// memory would take ten times as long.
// RUN: %run -c -t deverel %s f32[160]:1 f32:3 i32:2 | FileCheck %s
// CHECK: private 0 in 0 dwords
// CHECK: f32[]:4.75,8.5,12.25,
#define EACH4(f, i) f(i) f(i + 1) f(i + 2) f(i + 3)
#define EACH32(f, i) EACH4(f, i) EACH4(f, i + 4) EACH4(f, i + 8) EACH4(f, i + 12) \
                     EACH4(f, i + 16) EACH4(f, i + 20) EACH4(f, i + 24) EACH4(f, i + 28)
#define EACH(f) EACH32(f, 0) EACH32(f, 32) EACH32(f, 64) EACH32(f, 96) EACH32(f, 128)
#define FIRST(i) sums[i] = x[i];
#define NEXT(i) sums[i] = sums[i] * 0.5f + (b * (i) + a);
#define LAST(i) x[i] = sums[i];
kernel void k(global float* x, float a, int n) {
  float sums[160], b = x[get_global_id(0)] * 2.5f;
  EACH(FIRST)
  for (int round = 0; round < n; ++round) { EACH(NEXT) }
  EACH(LAST)
}
