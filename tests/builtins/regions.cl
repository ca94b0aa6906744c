// Groups share region memory and wait for each other. On hosts a region is one group. Functions without pointers to such
// memory take it as private memory.
// RUN: for t in gpus chips; do %run -t $t -g 64 -l 32 -o '-w -Dcl_zor_region_address_space=1' %s i32[70]:0 | FileCheck %s || exit 1; done
// RUN: %run -g 64 -l 64 -o '-w -Dcl_zor_region_address_space=1' %s i32[70]:0 | FileCheck %s
// CHECK: i32[]:189,186,183,{{.*}},6,3,0,64,1,0,9,5,6
#pragma OPENCL EXTENSION cl_zor_region_address_space : enable
kernel void k(global int* o) {
  region int r[64], count, copy[4];
  local int l[4];
  const int i = get_global_id(0);
  if (!i) count = 0;
  r[i] = 3 * i;
  region_barrier(0);
  o[i] = r[63 - i];
  atom_inc(&count);
  region_barrier(0);
  if (i < 4) l[i] = i + 5;
  barrier(CLK_LOCAL_MEM_FENCE);
  if (i < get_local_size(0)) {
    event_t e = async_work_group_copy(copy, l, 2, 0);
    wait_group_events(1, &e);
  }
  if (!i) {
    o[64] = count;
    o[65] = get_num_regions(0);
    o[66] = get_region_id(0);
    o[67] = (get_region_size(0) + get_region_local_id(0)) / 7;
    vstore2(vload2(0, copy), 34, o);
  }
}
