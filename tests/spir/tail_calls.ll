; Where the library's function has another parameter, its call needn't be a tail call any more.
; RUN: %opt -l -t Ilkmar %s | FileCheck %s
; CHECK: = tail call <4 x float> @__max_4f32(<4 x float> %a, <4 x float>
target triple = "spir"

define spir_func <4 x float> @f(<4 x float> %a, float %b) {
  %r = musttail call spir_func <4 x float> @_Z3maxDv4_ff(<4 x float> %a, float %b)
  ret <4 x float> %r
}
declare spir_func <4 x float> @_Z3maxDv4_ff(<4 x float>, float)
define spir_kernel void @k() {
  ret void
}
