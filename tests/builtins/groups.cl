// What the work-items of a group compute together. On hosts a sub-group is the group.
// RUN: %run -g 8 -l 4 -o '-cl-std=CL2.0 -w -Dcl_khr_subgroups=1' -k k %s i32[]:3,1,4,1,5,9,2,6 i32[8]:0 f32[8]:0 i64[8]:0 | FileCheck %s
// RUN: %run -g 8 -l 4 -o '-cl-std=CL2.0 -w -Dcl_khr_subgroups=1 -O0' -k k %s i32[]:3,1,4,1,5,9,2,6 i32[8]:0 f32[8]:0 i64[8]:0 | FileCheck %s
// RUN: %spircc --today -cl-std=CL2.0 %s > %t.ll && %run -g 8 -l 4 -k k %t.ll i32[]:3,1,4,1,5,9,2,6 i32[8]:0 f32[8]:0 i64[8]:0 | FileCheck %s
// CHECK:      i32[]:304,404,804,904,509,1409,1609,2209
// CHECK-NEXT: i32[]:1041,1141,1241,1341,2021,2121,2221,2321
// CHECK-NEXT: f32[]:inf,3,1,1,inf,5,5,2
// CHECK-NEXT: i64[]:0,3,4,8,0,5,14,16
#pragma OPENCL EXTENSION cl_khr_subgroups : enable
kernel void k(global int* x, global int* y, global float* f, global long* l) {
  const int i = get_global_id(0), own = x[i], id = get_local_id(0);
  f[i] = work_group_scan_exclusive_min((float)own);
  l[i] = work_group_scan_exclusive_add((long)own);
  y[i] = 1000 * (get_group_id(0) + 1) + 100 * get_sub_group_local_id() + work_group_broadcast(own, 2) * 10;
  y[i] += work_group_all(own > 0) && !work_group_any(own > 9) && !work_group_all(own > 1) == (get_group_id(0) == 0);
  x[i] = 100 * work_group_scan_inclusive_add(own) + sub_group_reduce_max(own);
}

// Beside the program's own local memory, from source and through SPIR.
// RUN: for spir in "" ZOR_OPENCL_SPIR=1; do env $spir %run -g 4 -l 4 -o '-cl-std=CL2.0 -w -Dcl_khr_subgroups=1' \
// RUN:   -k beside %s i32[4]:0 local:16; done | FileCheck --check-prefix BESIDE %s
// BESIDE-COUNT-2: i32[]:1830,1801,1892,1863
kernel void beside(global int* x, local int* given) {
  local int own[4];
  const int i = get_local_id(0);
  own[i] = i * 3, given[i] = i;
  barrier(CLK_LOCAL_MEM_FENCE);
  const int sum = work_group_reduce_add(own[i]);
  x[i] = sum * 100 + own[i ^ 1] * 10 + given[i];
}
