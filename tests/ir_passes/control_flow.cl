// Where lanes go both ways, a call that stands at two places runs twice, and four choices cost less than a branch.
// RUN: %ir --march=gpu %s > k.ll; %opt -t Deverel k.ll | FileCheck %s
// RUN: %run -t gpus -k choose %s 'i32[]:1,2,3,4' i32:1 | FileCheck --check-prefix=YES %s
// RUN: %run -t gpus -k choose %s 'i32[]:1,2,3,4' i32:0 | FileCheck --check-prefix=NO %s

// CHECK-LABEL: define {{.*}}@__OpenCL_choose_kernel
// CHECK-NOT: br
// CHECK-COUNT-4: select
// CHECK: ret void
// YES: i32[]:2,3,4,2
// NO: i32[]:1,2,3,4
kernel void choose(global int *o, int c) {
  int a = o[0], b = o[1], d = o[2], e = o[3];
  if (c) { a = b; b = d; d = e; e = a; }
  o[0] = a; o[1] = b; o[2] = d; o[3] = e;
}

__attribute__((noinline)) void f(global int *o) { o[0] += 3; }
// CHECK-LABEL: define {{.*}}@__OpenCL_around_kernel
// CHECK: call {{.*}}@f
// CHECK-NOT: call {{.*}}@f
// CHECK: ret void
kernel void around(global int *o, int c) {
  if (c) o[1] = 5;
  f(o);
  if (c) o[2] = 7;
}
