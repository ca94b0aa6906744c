; Conversions under SPIR's names are instructions, unless they saturate or round in a way of their own.
; RUN: %opt -l %s | FileCheck %s --implicit-check-not=_Z
declare i32 @_Z11convert_intf(float)
declare i32 @_Z15convert_int_rtzf(float)
declare i32 @_Z15convert_int_rtef(float)
declare <4 x float> @_Z18convert_float4_rteDv4_i(<4 x i32>)
declare <4 x i32> @_Z12convert_int4Dv4_j(<4 x i32>)
declare i32 @_Z16convert_uint_satc(i8)
declare i32 @_Z12convert_uintc(i8)
declare i8 @_Z23convert_uchar_sat_rtzf(float)
declare i32 @_Z12convert_int5f(float)
; CHECK: declare i32 @_Z15convert_int_rtef(float)
; CHECK: declare i32 @_Z16convert_uint_satc(i8)
; CHECK: declare i8 @_Z19convert_uchar_satf(float)
; CHECK: declare i32 @_Z12convert_int5f(float)
define void @k(float %x, <4 x i32> %v, i8 %c, i32* %p, <4 x float>* %q) {
; CHECK: fptosi float %x to i32
  %a = call i32 @_Z11convert_intf(float %x)
  store volatile i32 %a, i32* %p
; CHECK: fptosi float %x to i32
  %b = call i32 @_Z15convert_int_rtzf(float %x)
  store volatile i32 %b, i32* %p
; CHECK: call i32 @_Z15convert_int_rtef(float %x)
  %d = call i32 @_Z15convert_int_rtef(float %x)
  store volatile i32 %d, i32* %p
; CHECK: sitofp <4 x i32> %v to <4 x float>
  %u = call <4 x i32> @_Z12convert_int4Dv4_j(<4 x i32> %v)
  %w = call <4 x float> @_Z18convert_float4_rteDv4_i(<4 x i32> %u)
  store <4 x float> %w, <4 x float>* %q
; CHECK: call i32 @_Z16convert_uint_satc(i8 %c)
  %e = call i32 @_Z16convert_uint_satc(i8 %c)
  store volatile i32 %e, i32* %p
; CHECK: sext i8 %c to i32
  %f = call i32 @_Z12convert_uintc(i8 %c)
  store volatile i32 %f, i32* %p
; CHECK: call i8 @_Z19convert_uchar_satf(float %x)
  %g = call i8 @_Z23convert_uchar_sat_rtzf(float %x)
  %h = zext i8 %g to i32
  store volatile i32 %h, i32* %p
; CHECK: call i32 @_Z12convert_int5f
  %i = call i32 @_Z12convert_int5f(float %x)
  store volatile i32 %i, i32* %p
  ret void
}
