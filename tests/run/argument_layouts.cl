// Hosts know where arguments lie by the rows of a kernel's record alone, and so does %run: from source and through SPIR.
// RUN: for spir in "" ZOR_OPENCL_SPIR=1; do env $spir %run -o "-w -Dcl_khr_fp64=1" %s i8:1 i8x5:2,3,0,0,0 i8:4 \
// RUN:   i32x4:5,0,0,0 i8:6 i64x8:7,0,0,0,0,0,0,8 i8:9 i32x6:10,11,12,13,14,15 i8:16 i32:4369 i8:18 i16x5:19,20,0,0,21 \
// RUN:   i8:22 i64x6:0,0,0,0,0,23 i8:24 f64:25 i32[26]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,17,18,19,20,21,22,23,24,25
typedef struct __attribute__((packed)) { char c; int i; } Packed;
typedef struct __attribute__((aligned(16))) { int i; } Aligned;
typedef struct { long2 a; int8 b; } Wide;  // b begins at 32
typedef struct { char c; struct { int i; char c; } inner[2]; int last; } Nested;
typedef union { char c; int i; } Either;
typedef struct __attribute__((packed, aligned(16))) { long2 a; int8 b; } Tight;  // b begins at 16
typedef struct __attribute__((packed, aligned(2))) { short s; Packed p; char c; short last; } Mixed;

kernel void k(char a, Packed p, char b, Aligned q, char c, Wide w, char d, Nested n, char e, Either f, char g, Mixed m,
              char h, Tight t, char z, double last, global int* out) {
  const int all[] = {a, p.c, p.i, b, q.i, c, w.a.x, w.b.s6, d, n.c, n.inner[0].i, n.inner[0].c, n.inner[1].i,
                     n.inner[1].c, n.last, e, f.c, f.i / 256, g, m.s, m.p.c, m.last, h, t.b.s6, z, last};
  for (int i = 0; i < 26; ++i) out[i] = all[i];
}
