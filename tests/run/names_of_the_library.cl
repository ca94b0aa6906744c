// What a program defines is its own, though the library has a function of that name, which other functions call, or the
// code generator, or a host looks for it. Nor does a function's own constant take another function's name.
// RUN: for spir in "" ZOR_OPENCL_SPIR=1; do for chip in host gpus; do for x in -O0 "-x vuz++"; do \
// RUN:   env $spir %run -t $chip -o "-w $x" %s i32[]:1,2,3,4,5,6,7,-8; done; done; done | FileCheck %s
// CHECK-COUNT-8: i32[]:6,10,77,6,0,6,8,-22
static int get_local_id(int x) { return x + 5; }
int __popcount_i32(int x) { return x + 9; }
constant int __tan_f32 = 77;
float __fabs_2f32(float x) { return x + 2; }
static int __zor_get_local_mem_addr(int x) { return x; }
static float __zor_get_builtin_fptr(float x) { return x; }
int ___zor_host(int x) { return x; }
constant int memcpy = 0;
static int weighted(int x) { constant int weight = 3; return x * weight; }
int weight(int x) { return x - 2; }
struct big { int v[99]; };
kernel void k(global int *o) {
  local int s[4];
  event_t e = async_work_group_copy(s, o, 2, 0);
  wait_group_events(1, &e);
  struct big a, b;
  a.v[o[0]] = 3;
  b = a;
  o[0] = get_local_id(s[0]);
  o[1] = __popcount_i32(1);
  o[2] = __tan_f32;
  o[3] = __fabs_2f32(1) + __zor_get_local_mem_addr(0) + __zor_get_builtin_fptr(0) + (printf("") < 0) + memcpy;
  o[3] += ___zor_host(b.v[1]);
  o[4] = popcount(o[5]) + tan((float)o[5]) * 10;
  o[6] = fabs((float2)(o[7], 1)).x;
  o[7] = weighted(o[7]) + weight(4);
}
