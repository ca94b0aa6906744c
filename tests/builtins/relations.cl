// Relations are comparisons: 1 for scalars, -1 in each element of a vector, also for numbers that aren't any.
// RUN: %run %s 'i32[28]:0' f32[]:1,2,nan,inf | FileCheck %s
// CHECK: i32[]:1,0,1,0,1,1,0,0,-1,0,0,0,0,0,0,-1,0,0,-1,0,-1,-1,0,0,-1,-1,0,0
kernel void k(global int* out, global float* in) {
  const float4 x = vload4(0, in), y = (float4)(2.0f, 2.0f, 2.0f, 2.0f);
  out[0] = isless(x.x, x.y), out[1] = isless(x.x, x.z), out[2] = isunordered(x.x, x.z), out[3] = isordered(x.x, x.z);
  out[4] = signbit(-x.x), out[5] = isnotequal(x.z, x.z), out[6] = islessgreater(x.x, x.x), out[7] = isnormal(x.w);
  vstore4(isless(x, y), 2, out);
  vstore4(isgreater(x, y), 3, out);
  vstore4(isnan(x), 4, out);
  vstore4(isfinite(x), 5, out);
  vstore4(isnormal(x), 6, out);
}
