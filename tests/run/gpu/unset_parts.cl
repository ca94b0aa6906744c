// Parts of an object that nobody has set are copied, too, but no register is read for them.
// RUN: %run -t gpus -k test %s i32[4]:5 | FileCheck %s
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

// Nor when the object lies in an array whose elements are chosen by number.
// RUN: %run -t gpus -k chosen -o -w -g 4 -l 4 %s i32[4]:3 | FileCheck --check-prefix CHOSEN %s
// CHOSEN: i32[]:3,2,5,6
typedef struct { char a; int b; } T;
kernel void chosen(global int* out) {
  const int i = get_global_id(0);
  T s, t[2];
  s.a = i;
  s.b = 3;
  t[0] = t[1] = s;
  t[i & 1].b = i;
  out[i] = t[out[i] & 1].b + t[out[i] & 1].a;
}
