// What GPUs don't have: the functions of OpenCL 2.0, and a stop for debuggers.
// RUN: %run -o '-cl-std=CL2.0' %s i32[]:0,8,-2147483648 u8[]:0,128,6,1 | FileCheck %s
// CHECK: i32[]:32,3,31
// CHECK-NEXT: u8[]:8,7,1,0
kernel void k(global int* i, global uchar4* b) {
  for (int n = 0; n < 3; ++n) i[n] = ctz(i[n]);
  *b = ctz(*b);
  if (i[0] != 32) debug_break();
}
