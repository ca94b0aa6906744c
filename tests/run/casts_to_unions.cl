// GNU C: a value cast to a union becomes the member of its type.
// RUN: %run -g 1 %s i32[4]:0 f32:1 | FileCheck %s
// CHECK: i32[]:1065353216,7,8,8
union U { int i; float f; };
kernel void k(global int *p, float x) {
  union U u = (union U)x; p[0] = u.i;
  u = (union U)7; p[1] = u.i;
  u = (union U)(p[1] + 1); p[2] = u.i;
  u = (union U)u; p[3] = u.i;
}
