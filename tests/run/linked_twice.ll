; A program that has the library's functions already: fast ones, made of the others, must not come to call themselves.
; RUN: %opt -l -o -cl-fast-relaxed-math %s > linked.ll
; RUN: %opt -l -o '-cl-fast-relaxed-math -fuse-native=all' linked.ll > again.ll
; RUN: ulimit -t 60; %run -k f -o '-cl-fast-relaxed-math -fuse-native=all' again.ll f32[]:4 | FileCheck %s
; CHECK: f32[]:4
declare float @__native_sqrt_f32(float)
declare float @__sqrt_f32(float)
declare float @__native_exp_f32(float)
declare float @__native_log_f32(float)
define void @f(float* %p) {
  %x = load float, float* %p
  %a = call float @__native_sqrt_f32(float %x)
  %b = call float @__sqrt_f32(float %x)
  %c = fadd float %a, %b
  %d = call float @__native_exp_f32(float 0.0)
  %e = call float @__native_log_f32(float %d)
  %f = fadd float %c, %e
  store float %f, float* %p
  ret void
}
