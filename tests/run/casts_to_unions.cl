// GNU C: a value cast to a union becomes the member of its type. Where a transparent union is a parameter, arguments do.
// RUN: %run -g 1 %s i32[7]:0 f32:1 | FileCheck %s
// CHECK: i32[]:1065353216,7,8,8,3,1065353216,5
union U { int i; float f; };
typedef union { int *i; float *f; } pointer __attribute__((transparent_union));
typedef union __attribute__((transparent_union)) { int i; float f; } word;
int first(pointer p) { return *p.i; }
int bits(word w) { return w.i; }

kernel void k(global int *p, float x) {
  union U u = (union U)x; p[0] = u.i;
  u = (union U)7; p[1] = u.i;
  u = (union U)(p[1] + 1); p[2] = u.i;
  u = (union U)u; p[3] = u.i;
  int a = 3;
  p[4] = first(&a); p[5] = first(&x); p[6] = bits(5);
}
