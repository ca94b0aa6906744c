// Wide functions, of which the library has the scalar form.
// RUN: %cc %s > %t.ll && %run %t.ll 'f32[16]:0' 'f32[4]:0' f32[]:0.25,1.5,2.75,-1.25 | FileCheck %s
// CHECK: f32[]:0.25,1.5,2.75,-1.25,0.25,0.5,0.75,0.75,0,1,2,-2,0,1,2,1
// CHECK: f32[]:0.5,3,1,-1
kernel void k(global float* out, global float* sums, global float* in) {
  const float4 x = vload4(0, in);
  float4 whole;
  const float4 rest = fract(x, &whole);
  vstore4(x, 0, out), vstore4(rest, 1, out), vstore4(whole, 2, out);
  vstore3(fabs(trunc(x.xyz)), 4, out);
  out[15] = 1;
  vstore4((float4)(min(x.xy + x.xy, 3.0f), sign(x.zw)), 0, sums);
}
