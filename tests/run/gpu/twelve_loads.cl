// Twelve loads are on their way at the same time, so a wave waits for them once.
// RUN: %run -c -t deverel %s i32[4]:0 i32[]:1,2,3,4 \
// RUN:   i32[4]:1 i32[4]:2 i32[4]:3 i32[4]:4 i32[4]:5 i32[4]:6 i32[4]:7 i32[4]:8 i32[4]:9 i32[4]:10 i32[4]:11 | FileCheck %s
// RUN: %run -c -t orbeck %s i32[4]:0 i32[]:1,2,3,4 \
// RUN:   i32[4]:1 i32[4]:2 i32[4]:3 i32[4]:4 i32[4]:5 i32[4]:6 i32[4]:7 i32[4]:8 i32[4]:9 i32[4]:10 i32[4]:11 | FileCheck %s
// RUN: %run -c -t hestel %s i32[4]:0 i32[]:1,2,3,4 \
// RUN:   i32[4]:1 i32[4]:2 i32[4]:3 i32[4]:4 i32[4]:5 i32[4]:6 i32[4]:7 i32[4]:8 i32[4]:9 i32[4]:10 i32[4]:11 | FileCheck %s
// CHECK: cycles of a wave: issued {{[0-9]+}}, alone {{[1-6][0-9][0-9]}},
// CHECK: i32[]:67,
kernel void sum(global int* out, global int* a, global int* b, global int* c, global int* d, global int* e, global int* f,
                global int* g, global int* h, global int* i, global int* j, global int* k, global int* l) {
  int n = get_global_id(0);
  out[n] = a[n] + b[n] + c[n] + d[n] + e[n] + f[n] + g[n] + h[n] + i[n] + j[n] + k[n] + l[n];
}
