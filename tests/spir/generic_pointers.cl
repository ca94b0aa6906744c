// Clang's SPIR of OpenCL 2.0 gives built-in functions generic pointers, which on hosts are any other.
// RUN: %spircc --today -cl-std=CL2.0 %s > %t.ll && %run %t.ll f32[]:1.25,2.5,0,0,0,0,0 local:4 | FileCheck %s
// CHECK: f32[]:1.25,2.5,2.5,5,0.5,3,1
kernel void k(global float* o, local int* l) {
  float2 whole;
  vstore2(vload2(0, o) * 2, 1, o);
  o[4] = fract(vload2(0, o), &whole).y;
  frexp(o[3], l);
  o[5] = *to_local(l);
  const float x = whole.x, s = sin(x), c = cos(x);   // as one: sincos has a pointer, too
  o[6] = round(s * s + c * c);
}
