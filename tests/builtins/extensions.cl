// Functions that come with an extension, which a device announces by a macro.
// RUN: for t in host gpus 'gpus -w'; do %run -t $t -o '-Dcl_khr_int64_base_atomics=1 -Dcl_khr_int64_extended_atomics=1 \
// RUN:   -Dcl_khr_global_int32_extended_atomics=1 -Dcl_khr_local_int32_base_atomics=1 -Dcl_zor_popcnt=1' \
// RUN:   %s i32[6]:0 i64[12]:0 u8[4]:255; done | FileCheck %s
// CHECK: i32[]:3,5,0,9,5,8
// CHECK-NEXT: i64[]:0,5,0,1099511627776,4,5,0,76,5,99,77,0
// CHECK-NEXT: u8[]:8,8,4,1
// CHECK-COUNT-2: u8[]:8,8,4,1
#pragma OPENCL EXTENSION cl_khr_int64_base_atomics : enable
#pragma OPENCL EXTENSION cl_khr_int64_extended_atomics : enable
#pragma OPENCL EXTENSION cl_khr_global_int32_extended_atomics : enable
#pragma OPENCL EXTENSION cl_khr_local_int32_base_atomics : enable
#pragma OPENCL EXTENSION cl_zor_popcnt : enable
kernel void k(global int* i, global long* l, global uchar4* bits) {
  local int own;
  local long wide;
  own = 3, wide = 4;
  i[0] = atom_add(&own, 2), i[1] = own, i[2] = atom_max(&i[3], 9), i[4] = atom_cmpxchg(&own, 5, 8), i[5] = own;
  l[0] = atom_add(&l[1], 5), l[2] = atom_max(&l[3], 1L << 40), l[4] = atom_inc(&wide), l[5] = wide;
  l[6] = atom_cmpxchg(&l[7], 0, 77), l[8] = atom_xchg(&wide, 99L), l[9] = wide, l[10] = atom_xor(&l[7], 1);
  *bits = popcnt(*bits & (uchar4)(255, 255, 0x55, 16));
}
