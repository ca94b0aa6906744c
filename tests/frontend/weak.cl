// What is weak and defined by nobody is null. An asm name on a later declaration counts.
// RUN: %run -o '-w -Wf,--relax' %s i32[3]:0 | FileCheck %s
// RUN: %run -t gpus -o '-w -Wf,--relax' %s i32[3]:0 | FileCheck %s
// CHECK: i32[]:7,42,8
int missing(int) __attribute__((weak));
extern constant int lost __attribute__((weak));
extern constant int a;
extern constant int a __asm__("real");
constant int real = 42;
kernel void k(global int* o) {
  o[0] = missing ? missing(1) : 7;
  o[1] = a;
  o[2] = &lost ? lost : 8;
}
