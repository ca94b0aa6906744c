// What all groups share besides global memory: counters, from which each work-item draws a number of its own, ...
// RUN: %run -t gpus -k draw -g 128 -l 64 -o -Dcl_ext_atomic_counters_32 %s i32:0 i32[128]:-1 i32:0 | FileCheck %s
// RUN: not %run -t deverel -k draw -o '-Dcl_ext_atomic_counters_32 -DBOTH' %s i32:0 i32[128]:0 i32:0 2>&1 \
// RUN:   | FileCheck --check-prefix BOTH %s
// CHECK: i32[]:0,1,2,3,{{.*}},126,127
// BOTH: E023:Illegal Inc+Dec to same counter!
#ifdef cl_ext_atomic_counters_32
#pragma OPENCL EXTENSION cl_ext_atomic_counters_32 : enable
kernel void draw(counter32_t first, global int* y, counter32_t second) {
  y[atomic_inc(first)] = atomic_inc(second);
#ifdef BOTH
  atomic_dec(first);
#endif
}
#endif

// ... and regions.
// RUN: for w in "" -w; do %run -t gpus $w -k store -o -Dcl_zor_region_address_space %s i32[6]:0 local:4; done \
// RUN:   | FileCheck --check-prefix REGION %s
// REGION: i32[]:11,20,-63491,4,1,2
// REGION: i32[]:11,20,-63491,4,1,2
#ifdef cl_zor_region_address_space
#pragma OPENCL EXTENSION cl_zor_region_address_space : enable
kernel void store(global int* y, region int* behind) {
  region int4 all;
  region int* p = (region int*)&all;
  all = (int4)(1, 2, -3, 4);
  ((region char*)p)[9] = 7;
  y[4] = atom_add(p, 10);
  y[5] = atom_cmpxchg(p + 1, 2, 20);
  vstore4(all, 0, y);
}

// Arguments point behind the kernel's arrays, and never where null does.
// RUN: for t in gpus "gpus -w" chips; do %run -t $t -k turn -g 4 -l 2 -o -Dcl_zor_region_address_space %s i32[]:1,2,3,4 \
// RUN:   local:16; done | FileCheck --check-prefix TURN %s
// TURN-COUNT-3: i32[]:14,13,12,11
kernel void turn(global int* y, region int* p) {
  const int i = get_global_id(0);
  if (p) p[i] = y[i] + 10;
  region_barrier(0);
  y[i] = p[3 - i];
}
#endif
