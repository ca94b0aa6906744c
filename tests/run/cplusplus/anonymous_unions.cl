// The members of an anonymous union in a function share their bytes.
// RUN: for t in host gpus; do for l in 0 3; do %run -t $t -o "-x vuz++ -O$l" %s i32[3]:0; done; done | FileCheck %s
// CHECK-COUNT-4: i32[]:1065353216,16909066,3
int second_byte(int x) {
  union { int a; unsigned b; struct { char c, d; } s; };
  b = 0x01020304 + x;
  return a + s.c;
}
__kernel void k(__global int *p) {
  union { int a; float f; };
  f = 1.0f;
  p[0] = a;
  p[1] = second_byte(1);
  a = 3;
  p[2] = a;
}
