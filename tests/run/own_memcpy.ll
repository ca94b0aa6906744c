; A program's memcpy and floorf have nothing to do with what LLVM calls to copy memory and round numbers.
; RUN: %run -k k %s i8[5]:0 i8[]:1,2,3,4,5 f32[]:2.5 i64:5 | FileCheck %s
; CHECK-COUNT-2: i8[]:1,2,3,4,5
; CHECK: f32[]:117{{$}}
declare void @llvm.memcpy.p0i8.p0i8.i64(i8*, i8*, i64, i1)
declare float @llvm.floor.f32(float)
define i64 @memcpy(i64 %x) noinline {
  %y = mul i64 %x, 3
  ret i64 %y
}
define float @floorf(float %x, float %y) noinline {
  %z = fadd float %x, %y
  ret float %z
}
define void @k(i8* %p, i8* %q, float* %f, i64 %n) {
  call void @llvm.memcpy.p0i8.p0i8.i64(i8* %p, i8* %q, i64 %n, i1 false)
  %x = load float, float* %f
  %y = call float @llvm.floor.f32(float %x)
  %z = call float @floorf(float %y, float 100.0)
  %m = call i64 @memcpy(i64 5)
  %w = uitofp i64 %m to float
  %v = fadd float %z, %w
  store float %v, float* %f
  ret void
}
