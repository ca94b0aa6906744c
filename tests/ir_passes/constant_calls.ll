; Calls of constants that are one instruction's work have the same result on every target.
; RUN: %opt %s | FileCheck %s
declare float @__native_fma_f32(float, float, float)
declare float @__fma_f32(float, float, float)
declare float @__zoril_ftz_f32(float)
declare i32 @__zoril_class_f32(float, i32)
declare float @__ldexp_f32(float, i32)
declare i32 @__hsail_max_u32(i32, i32)
declare i32 @__hsail_max_i32(i32, i32)
declare float @__hsail_nsqrt_f32(float)

; CHECK-LABEL: define void @f
; CHECK-NEXT: store volatile float 7.0
; Rounded once: 1 + 2^-23, squared, less 1 + 2^-22, is 2^-46.
; CHECK-NEXT: store volatile float 0x3D10000000000000
; CHECK-NEXT: store volatile float 0.0
; CHECK-NEXT: store volatile i32 1
; CHECK-NEXT: store volatile i32 0
; CHECK-NEXT: store volatile float 2.400000e+01
; CHECK-NEXT: store volatile i32 -1
; CHECK-NEXT: store volatile i32 1
; CHECK-NEXT: store volatile float 2.0
; CHECK-NEXT: call {{.*}}@__hsail_nsqrt_f32
define void @f(float* %p, i32* %q) {
  %a = call float @__native_fma_f32(float 2.0, float 3.0, float 1.0)
  store volatile float %a, float* %p
  %b = call float @__native_fma_f32(float 0x3FF0000020000000, float 0x3FF0000020000000, float 0xBFF0000040000000)
  store volatile float %b, float* %p
  %c = call float @__zoril_ftz_f32(float 0x3800000000000000)
  store volatile float %c, float* %p
  %d = call i32 @__zoril_class_f32(float 0x3800000000000000, i32 128)
  store volatile i32 %d, i32* %q
  %e = call i32 @__zoril_class_f32(float 0x3800000000000000, i32 256)
  store volatile i32 %e, i32* %q
  %g = call float @__ldexp_f32(float 3.0, i32 3)
  store volatile float %g, float* %p
  %h = call i32 @__hsail_max_u32(i32 -1, i32 1)
  store volatile i32 %h, i32* %q
  %i = call i32 @__hsail_max_i32(i32 -1, i32 1)
  store volatile i32 %i, i32* %q
  %j = call float @__hsail_nsqrt_f32(float 4.0)
  store volatile float %j, float* %p
  %k = call float @__hsail_nsqrt_f32(float -4.0)
  store volatile float %k, float* %p
  ret void
}
