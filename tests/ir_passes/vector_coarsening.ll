; Vectors of narrow integers are handled as wide ones.
; RUN: %opt -p vector-coarsen %s | FileCheck %s
; CHECK-LABEL: define void @f
; CHECK: load <2 x i32>, <2 x i32>* %castvec, align 8
; CHECK: bitcast <2 x i32> %a to <8 x i8>
; CHECK: store volatile i32 %{{.*}}, i32* %{{.*}}, align 4
; CHECK: xor i32
; CHECK: load <3 x i8>
; CHECK: ret void
define void @f(<8 x i8>* %p, <2 x i16>* %q, <3 x i8>* %r) {
  %a = load <8 x i8>, <8 x i8>* %p, align 8
  %b = extractelement <8 x i8> %a, i32 1
  %c = sext i8 %b to i16
  %d = insertelement <2 x i16> zeroinitializer, i16 %c, i32 0
  store volatile <2 x i16> %d, <2 x i16>* %q, align 4
  %e = load <2 x i16>, <2 x i16>* %q, align 4
  %x = xor <2 x i16> %d, %e
  store <2 x i16> %x, <2 x i16>* %q, align 4
  %y = load <3 x i8>, <3 x i8>* %r, align 1
  ret void
}
