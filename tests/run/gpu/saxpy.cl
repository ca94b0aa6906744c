// RUN: %run -t gpus -g 4 -l 4 %s f32:3 f32[]:1,2,3,4 f32[]:10,20,30,40 | FileCheck %s
// RUN: %run -t ilkmar -w -g 4 -l 2 %s f32:3 f32[]:1,2,3,4 f32[]:10,20,30,40 | FileCheck %s
// CHECK: f32[]:1,2,3,4
// CHECK-NEXT: f32[]:13,26,39,52
kernel void saxpy(float a, global float* x, global float* y) {
  int i = get_global_id(0);
  y[i] = a * x[i] + y[i];
}
