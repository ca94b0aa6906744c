; Functions are macros where the target wants them to be: what the caller leaves in r1, the macro finds in in0. Elsewhere
; nothing can be called: their bodies take the calls' places.
; RUN: %il -f +macro-call %s | FileCheck %s
; RUN: %il %s | FileCheck --check-prefix=CALL %s

; CHECK: mdef(1024)_out(1)_in(1)_outline ; f
; CHECK-DAG: mov r1.x___,
; CHECK-DAG: mov r1.__zw,
; CHECK-DAG: mov r1._y__,
; CHECK: mcall(1025) (r1), (r1) ; g
; CHECK: mend ; f
; CALL: func {{[0-9]+}} ; f
; CALL-NOT: call
; CALL: endfunc ; f
define i32 @f(i32 %a, i32 %b) {
  %v = insertelement <2 x i32> undef, i32 %b, i32 0
  %w = insertelement <2 x i32> %v, i32 %a, i32 1
  %r = call i32 @g(i32 %a, <2 x i32> %w, i32 %b)
  %s = add i32 %r, %a
  ret i32 %s
}

define i32 @g(i32 %a, <2 x i32> %v, i32 %b) noinline {
  %x = extractelement <2 x i32> %v, i32 1
  %s = mul i32 %x, %a
  %r = xor i32 %s, %b
  ret i32 %r
}

; Its callers don't know that it never returns.
; CHECK: mdef(1026)_out(1)_in(1)_outline ; endless
define i32 @endless(i32 %a) noinline {
  br label %again
again:
  br label %again
}
