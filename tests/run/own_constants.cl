// Constants that a program or its host defines come before those of OpenCL, whenever these appear.
// RUN: %run -o '-w -Dcl_khr_fp64=1 -cl-std=CL1.1 -DM_PI_F=4.0f' -g 1 -l 1 %s f64[3]:0 | FileCheck %s
// RUN: %run -o '-w -Dcl_khr_fp64=1 -cl-std=CL2.0 -DM_PI_F=4.0f -DM_PI=3.0' -g 1 -l 1 %s f64[3]:0 | FileCheck %s
// CHECK: f64[]:3,4,15
#ifndef M_PI
#define M_PI 3.0
#endif
#pragma OPENCL EXTENSION cl_khr_fp64 : enable
kernel void k(global double *p) {
  p[0] = M_PI;
  p[1] = M_PI_F;
  p[2] = DBL_DIG;
}
