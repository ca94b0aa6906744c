// Kernels of one name. The first one keeps it, also beside built-in functions, the others say what they take; each has
// its own sizes and local memory.
// RUN: for k in k k__FPagf k__1NFPagi l max; do for t in "" "-t gpus"; do %run -k $k $t -o "-x vuz++" %s i32[2]:0; done; done | FileCheck %s
// CHECK-COUNT-2: i32[]:1,0
// CHECK-COUNT-2: i32[]:1073741824,0
// CHECK-COUNT-2: i32[]:3,0
// CHECK-COUNT-2: i32[]:4,0
// CHECK-COUNT-2: i32[]:5,0
// RUN: env -u ZOR_OPENCL_SPIR %ir --c++ %s | FileCheck %s --check-prefix SIZES
// SIZES: RWG2,1,1
// SIZES: RWG4,1,1
// RUN: env -u ZOR_OPENCL_SPIR %ir --c++ --no_mangle_minimum %s | FileCheck %s --check-prefix WHOLE
// WHOLE: @__OpenCL_k__FPagi_kernel(
// WHOLE: @__OpenCL_l__FPagi_kernel(
kernel __attribute__((reqd_work_group_size(2, 1, 1))) void k(global int *o) { local int a[2]; a[0] = 1; o[0] = a[0]; }
kernel __attribute__((reqd_work_group_size(4, 1, 1))) void k(global float *o) { local int a[4]; a[0] = 2; o[0] = a[0]; }
namespace N {
kernel void k(global int *o) { local int a[3]; a[0] = 3; o[0] = a[0]; }
}
kernel void l(global int *o);
kernel void l(global int *o) { o[0] = 4; }
kernel void max(global int *o) { o[0] = max(5, 4); }
