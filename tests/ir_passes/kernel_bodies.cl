// A kernel and its stub share one body, which stands in the stub. The kernel hands its parameters over as the stub reads
// them. What others call or replace, and what a debugger looks for, stays as it is.
// RUN: %ir --march=%host %s > %t.ll && %opt %t.ll | FileCheck %s
// RUN: %ir --march=%host --debug %s > %t.ll && %opt %t.ll | FileCheck %s --check-prefix=DEBUG
// CHECK-LABEL: define void @__OpenCL_scale_kernel(
// CHECK-NOT: fmul
// CHECK: call void @__OpenCL_scale_stub(
// CHECK-LABEL: define void @__OpenCL_scale_stub(
// CHECK: fmul
// CHECK-LABEL: define void @__OpenCL_called_kernel(
// CHECK: fsub
// CHECK-LABEL: define void @__OpenCL_called_stub(
// CHECK: fsub
// DEBUG-LABEL: define void @__OpenCL_scale_kernel(
// DEBUG: fmul
kernel void scale(global float* x, char c, float by) { x[c] *= by; }
kernel void called(global float* x) { *x = 1 - *x; }
kernel void calls(global float* x) { called(x); }
