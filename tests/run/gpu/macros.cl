// Macros of the IL that programs call as functions: divisions and remainders.
// RUN: %run -t gpus -o "-w -Dcl_khr_fp64=1" %s i32[]:-29,7 f64[]:-1.5,0.375 i32[9]:0 f32[7]:0 f64[2]:0 | FileCheck %s
// CHECK: i32[]:-1,3,-1,1,-1,3,-17,17,0
// CHECK: f32[]:-4.142857,-4.142857,-0.2413793,-14.5,1.75,-3.625,0.4375
// CHECK: f64[]:-4,-0.25
int __smod_i32(int, int);
int __umod_i32(int, int);
short __smod_i16(short, short);
ushort __umod_i16(ushort, ushort);
char __smod_i8(char, char);
uchar __umod_i8(uchar, uchar);
long __smod_i64(long, long);
long __umod_i64(long, long);
float __zoril_improved_div_f32(float, float);
float2 __zoril_improved_div_v2f32(float2, float2);
float4 __zoril_improved_div_v4f32(float4, float4);
double __ddiv_f64(double, double);
double __ddiv_f64_fma(double, double);
kernel void k(global int* in, global double* d, global int* out, global float* f, global double* g) {
  const int a = in[0], b = in[1];
  out[0] = __smod_i32(a, b);
  out[1] = __umod_i32(a, b);
  out[2] = __smod_i16(a, b);
  out[3] = __umod_i16(a, b);
  out[4] = __smod_i8(a, b);
  out[5] = __umod_i8(a, b);
  out[6] = __smod_i64(a * 10000000000, b * 3000000000) / 1000000000;
  out[7] = __umod_i64(-a * 10000000000, b * 3000000000) / 1000000000;
  f[0] = __zoril_improved_div_f32(a, b);
  vstore2(__zoril_improved_div_v2f32((float2)(a, b), (float2)(b, a)), 0, f + 1);
  vstore4(__zoril_improved_div_v4f32((float4)(a, b, a, b), (float4)(2, 4, 8, 16)), 0, f + 3);
  g[0] = __ddiv_f64(d[0], d[1]);
  g[1] = __ddiv_f64_fma(d[1], d[0]);
}
