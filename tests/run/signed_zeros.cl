// RUN: for o in -O0 -O2; do %run -o "-w -Dcl_khr_fp64=1 $o" %s f64[]:-0.0,1,-0.0,5 f32[]:-0.0,1,-0.0,5; done \
// RUN:   | FileCheck %s
// CHECK: f64[]:-0,1,-0,-0
// CHECK: f32[]:-0,1,-0,-0
// CHECK: f64[]:-0,1,-0,-0
// CHECK: f32[]:-0,1,-0,-0
kernel void k(global double *p, global float *q) {
  p[3] = fma(p[0], p[1], p[2]);
  q[3] = fma(q[0], q[1], q[2]);
}
