// Waves that have to wait for memory shall be many, so private arrays may take no registers from them. But here local
// memory has room for one group at a time.
// RUN: %run -c -t hestel -g 64 -l 64 %s i32[64]:0 i32[200]:7 i32:9 | FileCheck %s
// CHECK: private 0 in 0 dwords
// CHECK: i32[]:39040,37471,40540,40595,
#define TEN(f) f(0) f(1) f(2) f(3) f(4) f(5) f(6) f(7) f(8) f(9)
#define LOAD(i) s += in[(s & 63) + i + at];
kernel void k(global int* x, global const int* in, int n) {
  local int l[8000];
  int g = get_global_id(0), t = get_local_id(0), s = 0, a[12], b[12];
  int16 r = vload16(0, in + g), q = vload16(1, in + g);
  for (int i = 0; i < 12; ++i) a[i] = in[i + g], b[i] = in[i + g + 1] * 3;
  l[t] = g;
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int i = 0; i < n; ++i) {
    int at = 0;
    TEN(LOAD) at = 10; TEN(LOAD)
    r = r * 5 + q.s123456789abcdef0; q += r;
    s += a[i * 3 % 12] * b[i % 12]; a[i % 12] = s; b[(i + 1) % 12] ^= l[(t + i) & 3];
  }
  r ^= q;
  r.s01234567 ^= r.s89abcdef; r.s0123 ^= r.s4567;
  x[g] = s + l[t ^ 1] + (r.s0 ^ r.s1 ^ r.s2 ^ r.s3);
}
