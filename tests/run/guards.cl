// Conditions guard accesses to memory that isn't there, and divisions: empty buffers have no byte that could be read.
// RUN: for t in "host -o -O1" "host -o -O2" "host -o -O3" gpus "gpus -w"; do %run -t $t -g 4 -l 4 %s i32[4]:0 \
// RUN:   i32[]:3,1,4,1 i32[]: f32[]: u8[]: i64[]: i32[]: i32:4 i32:0; done | FileCheck %s
// CHECK-COUNT-5: i32[]:34,26,28,18
kernel void k(global int* o, global const int* in, global const int* none, global const float3* wide,
              global const uchar* bytes, constant long* fixed, global int* written, int n, int zero) {
  const int t = get_global_id(0);
  int x = in[t];
  if (x > n) x += none[t] + none[t + 1] + vload3(t, none).y;      // lanes differ, and memory decides
  if (zero) x += none[n] + (int)wide[n].z + bytes[1] / zero;      // all lanes alike
  for (int i = 0; i < zero; ++i) x += (int)wide[n].x + fixed[1];  // no round
  for (int i = 0; i < n; ++i) {
    if (in[i] > n) x += none[in[1]] + bytes[n] + fixed[n];        // the same in each round
    if (in[t] + i < n) continue;
    if (in[t] + i > 9) {
      x += none[i];
      written[n] = x;
      atomic_add(written + i, x);
    }
    x += i;
  }
  x += zero && bytes[t] ? none[0] : t;
  x += zero ? n / zero : n % (zero - 3);
  for (int i = t; i < n; ++i) x += in[i] + (i + 1 < n ? in[i + 1] : 0);  // the last one has no next
  global const int* p = zero ? none : in;
  for (int i = 0; p + i != in + n; ++i) x += p[i];
  while (x > 1000 && none[x]) --x;
  switch (x) {
    case 1234: x += none[0];
    case 1235: x += fixed[0];
  }
  o[t] = x;
}
