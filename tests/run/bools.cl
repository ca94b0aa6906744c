// bool is a byte in memory and a bit in SPIR, wherever it stands.
// RUN: for chip in host hestel; do for spir in OTHER= ZOR_OPENCL_SPIR=; do \
// RUN:   env $spir %run -t $chip -g 1 -o -w %s i32[14]:0 i8[2]:7 i8x8:1,0,1,0,5,0,0,0 i32:2; done; done | FileCheck %s
// CHECK-COUNT-4: {{^i32..:1,1,45,45,2,-1,1,0,2,3,0,1,1,1$}}
struct S { bool a, b[2]; int x; };
bool id(bool x) { return x; }
int sum(struct S s) { return s.a + s.b[0] * 2 + s.b[1] * 4 + s.x * 8; }
constant struct S table = {1, {0, 1}, 5};
kernel void k(global int *o, global bool *g, struct S s, int i) {
  union { uchar c; bool b; } u = {0};
  u.b = i; *o++ = u.c;
  bool b = i; *o++ = *(uchar *)&b;
  *o++ = sum(table); *o++ = sum(s);
  g[0] = id(i == 2); g[1] = !g[0]; *o++ = g[0] << 1 | g[1];
  *o++ = -(b && g[0]);
  b |= 4; *o++ = b; b &= 2; *o++ = b;
  b = -1; *o++ = b + b; *o++ = b * 3.0f;
  b -= 1; *o++ = b; b = 0.1f; *o++ = b;
  b++; *o++ = b; b--; b--; *o++ = b;
}
