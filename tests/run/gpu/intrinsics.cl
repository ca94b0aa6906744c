// Operations that the IL has and OpenCL C hasn't: programs and libraries call them by their names.
// RUN: %run -t gpus -o '-w -Dcl_khr_fp64=1' -k k %s 'f32[]:0.5,5,1,1.5,2,3,4' 'i32[]:-3,5,7,0,1,2,3' 'f32[12]:0' 'u32[9]:0' 'u64[4]:0' | FileCheck %s
// CHECK: f32[]:1.0471976,0.5235988,0.4636476,1.6487212,1.4142135,1.6094378,2.321928,11.180339,0.5463025,30,14,5
// CHECK-NEXT: u32[]:1065353217,1065353216,15,67305985,4294964735,7,17280,15872,7
// CHECK-NEXT: u64[]:85,18446744047939747850,5066609710989318,1
// RUN: %run -t gpus -o '-w -Dcl_khr_fp64=1' -k m %s f32[]:0.5,4,3,1.5,-2 i32[]:0,5,7 f32[12]:0 i32[8]:0 f64[4]:0 | FileCheck --check-prefix MORE %s
// MORE: f32[]:5.5,0.25,1.4142135,0.5,0.57735026,0.8164966,1.5,2.25,1,2,3,4
// MORE-NEXT: i32[]:-1,-2,-1,-1,7,2,-1,2
// MORE-NEXT: f64[]:512,-0.5,-0.5,0.6366197723675813
float __zoril_acos_f32(float);
float __zoril_asin_f32(float);
float __zoril_atan_f32(float);
float __zoril_exn_f32(float);
float __zoril_exp_f32(float);
float __zoril_ln_f32(float);
float __zoril_log_f32(float);
float __zoril_pow_f32(float, float);
float __zoril_tan_f32(float);
float __zoril_dp4(float4, float4);
float __zoril_dp3(float4, float4);
float __zoril_dp2(float2, float2);
float __zoril_add_rtp_f32(float, float);
float __zoril_mul_rtz_f32(float, float);
uint __zoril_sad4(uint4, uint4, uint);
uint __zoril_f_2_u4(float4);
uint __zoril_ubit_insert_u32(uint, uint, uint, uint);
uint __zoril_readfirstlane_u32(uint);
uint __zoril_add_f16(uint, uint);
uint __zoril_sqrt_f16(uint);
uint __zoril_max_i16(uint, uint);
ulong __zoril_imad64_32(int, int, ulong);
ulong __zoril_umad64_32(uint, uint, ulong);
ulong __zoril_qsad(ulong, uint, ulong);
ulong __zoril_ballot_u64(uint);
#pragma OPENCL EXTENSION cl_khr_fp64 : enable
float __zoril_dp2_add(float2, float2, float);
float __zoril_rcp_f32(float);
float4 __zoril_rsq_v4f32(float4);
float2 __zoril_half_to_float_v2f32(uint2);
float4 __zoril_unpack_1_v4f32(uint4);
uint4 __zoril_float_to_int_flr_v4i32(float4);
int __zoril_cmov_logical_i32(int, int, int);
double __zoril_ldexp_f64(double, int);
double __zoril_frexp_mant_f64(double);
double2 __zoril_frexp(double);
double __zoril_trig_preop(double, int);
int __zoril_frexp_exp_f64(double);
int __zoril_class_f64(double, int);

kernel void k(global const float *f, global const int *i, global float *floats, global uint *words, global ulong *longs) {
  floats[0] = __zoril_acos_f32(f[0]);
  floats[1] = __zoril_asin_f32(f[0]);
  floats[2] = __zoril_atan_f32(f[0]);
  floats[3] = __zoril_exn_f32(f[0]);
  floats[4] = __zoril_exp_f32(f[0]);
  floats[5] = __zoril_ln_f32(f[1]);
  floats[6] = __zoril_log_f32(f[1]);
  floats[7] = __zoril_pow_f32(f[1], f[3]);
  floats[8] = __zoril_tan_f32(f[0]);
  const float4 v = (float4)(f[2], f[4], f[5], f[6]);
  floats[9] = __zoril_dp4(v, v);
  floats[10] = __zoril_dp3(v, v);
  floats[11] = __zoril_dp2(v.xy, v.xy);
  words[0] = as_uint(__zoril_add_rtp_f32(f[2], 0x1p-30f));
  words[1] = as_uint(__zoril_mul_rtz_f32(f[5], 0x1.555556p-2f));
  words[2] = __zoril_sad4((uint4)(i[4], i[5], i[6], 4), 0, i[1]);
  words[3] = __zoril_f_2_u4(v);
  words[4] = __zoril_ubit_insert_u32(4, 8, i[1], i[3] - 1);
  words[5] = __zoril_readfirstlane_u32(i[2]);
  words[6] = __zoril_add_f16(0x3E00, i[3] + 0x4080);
  words[7] = __zoril_sqrt_f16(i[3] + 0x4080);
  words[8] = __zoril_max_i16(i[1], i[2]);
  longs[0] = __zoril_imad64_32(i[0], i[1], 100);
  longs[1] = __zoril_umad64_32(i[0], i[0], 1);
  longs[2] = __zoril_qsad(0x0807060504030201ul + i[3], 0x01010101, 0);
  longs[3] = __zoril_ballot_u64(i[1]);
}

kernel void m(global const float *f, global const int *i, global float *floats, global int *words, global double *doubles) {
  const float4 v = (float4)(f[0], f[1], f[2], f[3]);
  floats[0] = __zoril_dp2_add(v.xy, v.zw, f[4]);
  floats[1] = __zoril_rcp_f32(f[1]);
  vstore4(__zoril_rsq_v4f32(v), 0, floats + 2);
  vstore2(__zoril_half_to_float_v2f32((uint2)(0x3E00, 0x4080 + i[0])), 0, floats + 6);
  vstore4(__zoril_unpack_1_v4f32((uint4)(0x100, 0x200, 0x300, 0x400) + i[0]), 0, floats + 8);
  vstore4(as_int4(__zoril_float_to_int_flr_v4i32(-v * 0.3f)), 0, words);
  words[4] = __zoril_cmov_logical_i32(i[0], i[1], i[2]);
  words[5] = __zoril_frexp_exp_f64(f[4]);
  words[6] = __zoril_class_f64(f[4], 8);
  doubles[0] = __zoril_ldexp_f64(f[1], i[2]);
  doubles[1] = __zoril_frexp_mant_f64(f[4]);
  const double2 parts = __zoril_frexp(f[4]);
  words[7] = as_int2(parts.x).y;
  doubles[2] = parts.y;
  doubles[3] = __zoril_trig_preop(f[4], 0);
}
