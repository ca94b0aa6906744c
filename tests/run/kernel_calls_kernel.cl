// A kernel with arrays in local memory has no room for them when another kernel calls it.
// RUN: for t in host deverel; do not %run -t $t -k b %s i32[2]:0 2>&1; done | FileCheck %s
// CHECK-COUNT-2: Kernel a uses local array. It should not be called by another kernel b.
kernel void a(global int* o) { local int t[2]; t[0] = 7; o[0] = t[0]; }
kernel void b(global int* o) { local int u[2]; u[0] = 5; a(o); o[1] = u[0]; }
