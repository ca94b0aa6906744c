// Bodies that attract each other. The same numbers as by clang's front end.
// RUN: %cc %s > %t.ll
// RUN: %run -o -O0 -g 4 -l 2 %s \
// RUN:   f32[]:0,8,9,3,7,4,11,11,4,7,3,9,8,0,2,14 'f32[16]:0' f32:0.5 i32:4 > %t.out
// RUN: %run -o -O0 -g 4 -l 2 %t.ll \
// RUN:   f32[]:0,8,9,3,7,4,11,11,4,7,3,9,8,0,2,14 'f32[16]:0' f32:0.5 i32:4 | diff %t.out -
// RUN: %run -o -O3 -g 4 -l 2 %s \
// RUN:   f32[]:0,8,9,3,7,4,11,11,4,7,3,9,8,0,2,14 'f32[16]:0' f32:0.5 i32:4 > %t.out
// RUN: %run -o -O3 -g 4 -l 2 %t.ll \
// RUN:   f32[]:0,8,9,3,7,4,11,11,4,7,3,9,8,0,2,14 'f32[16]:0' f32:0.5 i32:4 | diff %t.out -
kernel void k(global float4* pos, global float4* vel, float dt, int n) {
  int i = get_global_id(0);
  float4 p = pos[i]; float3 a = (float3)(0.0f, 0.0f, 0.0f);
  for (int j = 0; j < n; ++j) {
    float3 d = pos[j].xyz - p.xyz;
    float r2 = dot(d, d) + 0.01f;
    a += d * (pos[j].w * rsqrt(r2 * r2 * r2));
  }
  vel[i].xyz = mad(a, dt, vel[i].xyz);
  vel[i].w = length(vel[i].xyz);
}
