// Where nothing can be called, a kernel has all functions in itself, with the formats that they print.
// RUN: for o in -mem2reg=0 -fno-macro-call '-fno-macro-call -limit-scalar-registers=22'; do \
// RUN:   %run -t gpus -o "-w $o" %s f32[]:1; done | FileCheck %s
// CHECK: 1.000000
// CHECK-NEXT: f32[]:841
// CHECK-NEXT: 1.000000
// CHECK-NEXT: f32[]:841
// CHECK-NEXT: 1.000000
// CHECK-NEXT: f32[]:841
__attribute__((noinline)) float f(float x) { printf("%f\n", x); return sin(x); }
kernel void k(global float* p) { p[0] = (int)(1000 * f(p[0])); }
