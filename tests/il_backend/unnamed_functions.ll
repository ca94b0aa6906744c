; Functions without names are functions of their own all the same.
; RUN: %il -f +macro-call %s | FileCheck %s
; CHECK: mdef(1024)_out(1)_in(1)_outline ; unknown_1024
; CHECK: mdef(1025)_out(1)_in(1)_outline ; unknown_1025
; CHECK: mcall(1024) (r1), (r1) ; unknown_1024
; CHECK: mcall(1025) (r1), (r1) ; unknown_1025
define i32 @0(i32 %a) noinline {
  %b = add i32 %a, 1
  ret i32 %b
}
define i32 @1(i32 %a) noinline {
  %b = mul i32 %a, 3
  ret i32 %b
}
define i32 @f(i32 %a) {
  %b = call i32 @0(i32 %a)
  %c = call i32 @1(i32 %b)
  ret i32 %c
}
