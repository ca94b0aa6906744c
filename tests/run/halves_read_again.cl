// Half of a vector, read a second time as shorts: the optimiser takes it out of the whole as a number of 128 bits. LLVM's
// code generator would ask this number, too, for its lanes. It stops where it finds them frozen.
// RUN: %run -o '-O3 -Wb,-print-before=codegenprepare' %s u64[]:1,2,3,0x0004000300020001 u64[4]:0 i8[8]:0 2>&1 | FileCheck %s
// CHECK: [[LANES:%.*]] = bitcast i128 %{{.*}} to <8 x i16>
// CHECK-NEXT: freeze <8 x i16> [[LANES]]
// CHECK: u64[]:1,2,3,1125912791875585
// CHECK-NEXT: u64[]:1,2,3,1125912791875585
// CHECK-NEXT: i8[]:3,0,0,0,1,2,3,4
kernel void k(global ulong4* v, global ulong4* copy, global char8* narrow) {
  const ulong4 all = *v;
  *narrow = convert_char8(((global short8*)v)[1]);
  *copy = all;
}
