// A thread's place in its group is a small number: what is added to it goes on into the address of 64 bits.
// RUN: %run -v -w -t hestel -g 4 -l 4 %s i32[]:1,2,3,4,5,6,7,8,9 i32[4]:0 | FileCheck %s
// CHECK-NOT: v_lshlrev_b64
// CHECK: global_load_dword {{.*}} inst_offset:20
// CHECK: i32[]:6,7,8,9
kernel void places(global const int* from, global int* to) {
  uint i = get_local_id(0);
  to[i] = from[i + 5];
}
