// Vectors that are constants give what computed ones give.
// RUN: %run %s i32[40]:0 | FileCheck %s
// CHECK: i32[]:-1,-1,0,-1,0,-1,0,-1,-1,0,0,0,3,6,9,12,-5,-6,-7,-8,-2,-3,-4,-5,-1,-1,0,-1,0,-1,0,-1,4,3,2,9,0,0,0,0
kernel void k(global int* p) {
  int4 v[] = {
    (int4)(1, 2, 0, 4) || (int4)(0), !(int4)(1, 0, 2, 0), (int4)(1, 2, 3, 4) == (int4)(1),
    (int4)(1, 2, 3, 4) * (int4)(3), -(int4)(5, 6, 7, 8), ~(int4)(1, 2, 3, 4),
    (int4)(1, 2, 0, 4) || (int4)(p[0]), !(int4)(1, p[0], 2, 0), (int4)(1, 2, 3, 4).wzyx,
  };
  v[8].w = 9;
  for (int i = 0; i < 9; i++) vstore4(v[i], i, p);
}
