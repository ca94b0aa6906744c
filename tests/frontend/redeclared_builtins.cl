// Declared again, a built-in function is still the built-in one, unless the program defines it further down. What "?:"
// calls on vectors is built in.
// RUN: for options in -w "-w -x vuz++"; do %run -o "$options" -g 1 -l 1 %s f32[9]:0; done | FileCheck %s
// CHECK-COUNT-2: f32[]:1,5,42,7,0.25,3,5,2,20
float step(float, float);
float length(float4);
float max(float, float);
float fract(float, global float *);
float __attribute__((overloadable)) distance(float2, float2);
float __attribute__((overloadable)) distance(float4, float4);
float select(float a, int b) { return a + b; }
#ifdef __cplusplus
float2 select(float2 a, float2 b, int2 c) { return 42.0f; }
float2 select(const float2 &a, const float2 &b, int2 c, int d = 0) { return 43.0f; }
#endif
kernel void k(global float *p) {
  int4 convert_int4(float4);
  p[0] = step(1.0f, 2.0f);
  p[1] = length((float4)(3, 4, 0, 0));
  p[2] = max(1.0f, 2.0f);
  p[3] = convert_int4((float4)(7.5f)).x;
  p[4] = fract(3.25f, p + 5);
  p[6] = distance((float2)(3, 0), (float2)(0, 4));
  p[7] = distance(3.0f, 1.0f);
  p[8] = select(((int2)(0, -1) ? (float2)(1, 2) : (float2)(3, 4)).x, 17);
}
float max(float a, float b) { return 42.0f; }
