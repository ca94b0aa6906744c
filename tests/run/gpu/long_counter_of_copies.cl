// Where a loop is written out, a counter of 64 bits is a number in each copy: so are the places that it finds.
// RUN: %run -t gpus -w -o -O2 -g 4 -l 4 %s 'u32[4]:0' 'u32[]:5,1,2,3,4,7,6,7,8' | FileCheck %s
// RUN: %run -t hestel -w -v -o -O2 -g 4 -l 4 %s 'u32[4]:0' 'u32[]:5,1,2,3,4,7,6,7,8' | FileCheck %s --check-prefix CODE
// CHECK: u32[]:876,1119,1362,1605
// CODE-NOT: readfirstlane
kernel void k(global uint* o, global const uint* in) {
  uint x = get_global_id(0);
#pragma unroll 1
  for (long i = 0; i < 10; i += 2) x = 3 * x + in[8 - (int)i % 6];
  o[get_global_id(0)] = x;
}
