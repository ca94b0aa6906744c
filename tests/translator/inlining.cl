// A program does the same whether its inline functions are expanded by the front end or called.
// RUN: %run %s i32[32]:0 f32[16]:0 > %t
// RUN: %run -o -Wf,--no_inlining %s i32[32]:0 f32[16]:0 | diff - %t
// RUN: %run -t gpus %s i32[32]:0 f32[16]:0 | diff - %t
// RUN: FileCheck %s < %t
// CHECK: i32[]:0,1,4,9,

typedef struct { int a; float4 v; short s[3]; } record;
inline int square(int x) { return x * x; }
inline float4 scaled(float4 v, float f) {
  v *= f;
  v.yz = v.zy;
  return v;
}
inline record make(int a) {
  record r;
  r.a = a;
  r.v = (float4)(a, 1, 2, 3);
  r.s[1] = a;
  return r;
}
inline int total(record r) { r.a += 1; return r.a + (int)r.v.x + r.s[1]; }
inline void swap(int *a, int *b) { int t = *a; *a = *b; *b = t; }
inline int half_up(int x) { x += 1; return x / 2; }
inline int digits(int a, int b, int c) { return a * 100 + b * 10 + c; }
inline int next(int *counter) { return ++*counter; }
inline int either(int c, int a, int b) {
  int r = b;
  if (c) r = a;
  return r;
}
inline int bits(uint x) {
  int n = 0;
  while (x) { n += x & 1; x >>= 1; }
  return n;
}
inline void count(global int *p, uint x) { int n = 0; while (x) { ++n; x &= x - 1; } *p = n; }
inline char narrow(int x) { return x; }
inline uint half_of(uint x) { return x / 2; }
inline int table(int i) { return ((int[]){3, 1, 4, 1})[i & 3]; }
inline int second(int a, int b) { return b; }
inline global int *at(global int *p, int i) { return p + i; }
inline void later(global int *p, int x);

kernel void k(global int *all, global float *f) {
  int i = get_global_id(0), a = i, b = 10;
  for (int j = 0; j < 4; ++j) all[j] = square(j);
  swap(&a, &b);
  all[4] = a * 100 + b;
  all[5] = next(&a) + 100 * square(next(&b));         // each argument once
  all[6] = a * 100 + b;
  all[7] = either(a > b, next(&a), second(next(&b), 7));
  all[8] = a * 100 + b;
  all[9] = total(make(5)) + make(6).s[1] + square(square(square(2)));
  all[10] = bits(0xf0f);
  count(all + 11, 0xff0f);
  all[12] = narrow(300);
  all[13] = half_of(4000000000u);
  all[14] = table(2) + table(0);
  *at(all, 15) = 5;
  at(all, 15)[1] = *at(all, 15) + 1;
  all[17] = i ? b : square(a);
  later(all + 18, 8);
  for (int j = 0; j < 3 && next(&a); ++j) all[19 + j] = a > 12 ? next(&b) : -next(&b);
  all[22] = i || next(&b) ? b : 0;
  all[23] = square(all[22]) + second(next(&a), a ? 3 : 4);
  all[24] = digits(all[2] + 1, half_up(3), ({ int t = all[1]; t > 0 ? t : 0; }));   // 521
  vstore4(scaled((float4)(1, 2, 3, 4), 2.0f), 0, f);
  vstore4(scaled(scaled((float4)(1, 2, 3, 4), 2.0f), 0.5f) + scaled(1.0f, a), 1, f);
}
inline void later(global int *p, int x) { *p = x; }
