// Parts of an object that nobody has set are copied, too, but no register is read for them.
// RUN: %run -t gpus %s i32[4]:5 | FileCheck %s
// CHECK: i32[]:7,5,5,5
typedef struct { short a[5]; int n; char c[3]; } S;
kernel void test(global int* out) {
  local S l;
  S s;
  s.a[3] = out[1];
  s.c[1] = 2;
  l = s;
  out[0] = l.a[3] + l.c[1];
}
