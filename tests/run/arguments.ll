; Arguments of each width, in registers and on the stack, reach the kernel as they were written.
; RUN: %run -k store %s i8:-3 u16:65535 i32:-7 i64:-5000000000 f32:1.5 f64:-0.1 u8:200 i16:0x7f 'f64[4]:0,1' 'i64[6]:0' \
; RUN:   'f16[]:1.5,-65504,inf' local:64 | FileCheck %s
; CHECK: f64[]:1.5,-0.1,1,1
; CHECK-NEXT: i64[]:-3,65535,-7,-5000000000,200,127
; CHECK-NEXT: f16[]:1.5,-65504,inf
; RUN: not %run -k store %s i8:300 2>&1 | FileCheck --check-prefix=RANGE %s
; RANGE: argument i8:300 has a value that doesn't fit
; RUN: not %run %s 2>&1 | FileCheck --check-prefix=WHICH %s
; WHICH: name the kernel with -k
define void @store(i8 signext %a, i16 zeroext %b, i32 %c, i64 %d, float %e, double %f, i8 zeroext %g, i16 signext %h,
                   double* %floats, i64* %integers, half* %unused, i8* %local) {
  store i8 1, i8* %local
  %e1 = fpext float %e to double
  store double %e1, double* %floats
  %p1 = getelementptr double, double* %floats, i32 1
  store double %f, double* %p1
  %a1 = sext i8 %a to i64
  %b1 = zext i16 %b to i64
  %c1 = sext i32 %c to i64
  %g1 = zext i8 %g to i64
  %h1 = sext i16 %h to i64
  store i64 %a1, i64* %integers
  %i1 = getelementptr i64, i64* %integers, i32 1
  store i64 %b1, i64* %i1
  %i2 = getelementptr i64, i64* %integers, i32 2
  store i64 %c1, i64* %i2
  %i3 = getelementptr i64, i64* %integers, i32 3
  store i64 %d, i64* %i3
  %i4 = getelementptr i64, i64* %integers, i32 4
  store i64 %g1, i64* %i4
  %i5 = getelementptr i64, i64* %integers, i32 5
  store i64 %h1, i64* %i5
  ret void
}
define void @other() {
  ret void
}
