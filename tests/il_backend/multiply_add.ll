; a * b + c is one instruction where the program allows it: exact between the two steps, or as the chip likes.
; RUN: %il -f +macro-call %s | FileCheck %s
; RUN: %il -f +macro-call -O 0 %s | FileCheck --check-prefix=PLAIN %s
; PLAIN-NOT: {{fma|mad}} r

; CHECK-LABEL: _outline ; exact
; CHECK: mul_ieee
; CHECK: add
define float @exact(float %a, float %b, float %c) {
  %x = fmul float %a, %b
  %y = fadd float %x, %c
  ret float %y
}

; CHECK-LABEL: _outline ; fused
; CHECK-NOT: mul
; CHECK: fma r
define float @fused(float %a, float %b, float %c) {
  %x = fmul contract float %a, %b
  %y = fsub contract float %c, %x
  ret float %y
}

; CHECK-LABEL: _outline ; fast
; CHECK-NOT: mul
; CHECK: mad_ieee r
define <4 x float> @fast(<4 x float> %a, <4 x float> %b, <4 x float> %c) "unsafe-fp-math"="true" {
  %x = fmul <4 x float> %a, %b
  %y = fadd <4 x float> %x, %c
  ret <4 x float> %y
}
