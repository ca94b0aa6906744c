; A macro of the IL that is called by name. Its definition stands at the end, or its number where readers look for it.
; RUN: %il -f +macro-call,+macrodb %s | FileCheck --check-prefixes=CHECK,OWN %s
; RUN: %il -f +macro-call %s | FileCheck --check-prefixes=CHECK,OTHER %s
; CHECK: mcall(6)(r1.x),(r1.x, r1.y) ;__smod_i32
; OTHER: ;intrinsic:1:6
; CHECK: mcall(3)(r1.xy__),(r1.xy00, r1.zw00) ;__ddiv_f64
; OWN-NOT: ;intrinsic
; OWN: mdef(3)_out(1)_in(2)
; OWN: mdef(6)_out(1)_in(2)
; OTHER-NOT: mdef
declare i32 @__smod_i32(i32, i32)
declare double @__ddiv_f64(double, double)
define i32 @f(i32 %a, i32 %b) {
  %x = call i32 @__smod_i32(i32 %a, i32 %b)
  ret i32 %x
}
define double @g(double %a, double %b) {
  %x = call double @__ddiv_f64(double %a, double %b)
  ret double %x
}
