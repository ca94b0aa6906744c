; Operations on parts of words that the IL has in one piece.
; RUN: %il -f +macro-call %s | FileCheck %s

; CHECK-LABEL: _outline ; choose
; CHECK-NOT: {{iand|ior|ixor|inot}}
; CHECK: bfi
; CHECK: mend
define i32 @choose(i32 %a, i32 %b, i32 %m) {
  %x = and i32 %a, %m
  %n = xor i32 %m, -1
  %y = and i32 %b, %n
  %z = or i32 %x, %y
  ret i32 %z
}

; CHECK-LABEL: _outline ; choose_by_difference
; CHECK-NOT: {{iand|ior|ixor}}
; CHECK: bfi
; CHECK-NOT: {{iand|ior|ixor}}
; CHECK: mend
define <4 x i32> @choose_by_difference(<4 x i32> %a, <4 x i32> %b, <4 x i32> %m) {
  %x = xor <4 x i32> %a, %b
  %y = and <4 x i32> %x, %m
  %z = xor <4 x i32> %y, %b
  ret <4 x i32> %z
}

; CHECK-LABEL: _outline ; insert
; CHECK: ishl
; CHECK-NEXT: bfi
; CHECK-NOT: {{iand|ior}}
; CHECK: mend
define i32 @insert(i32 %a, i32 %b) {
  %x = and i32 %a, 255
  %y = shl i32 %b, 8
  %z = or i32 %x, %y
  ret i32 %z
}

; CHECK-LABEL: _outline ; overlapping
; CHECK-NOT: bfi
; CHECK: mend
define i32 @overlapping(i32 %a, i32 %b) {
  %x = and i32 %a, 511
  %y = shl i32 %b, 8
  %z = or i32 %x, %y
  ret i32 %z
}

; CHECK-LABEL: _outline ; bytes
; CHECK-DAG: unpack0
; CHECK-DAG: unpack2
; CHECK-DAG: unpack3
; CHECK: mend
define float @bytes(i32 %a) {
  %x0 = and i32 %a, 255
  %x2 = lshr i32 %a, 16
  %y2 = and i32 %x2, 255
  %x3 = lshr i32 %a, 24
  %f0 = uitofp i32 %x0 to float
  %f2 = sitofp i32 %y2 to float
  %f3 = uitofp i32 %x3 to float
  %s = fadd float %f0, %f2
  %t = fmul float %s, %f3
  ret float %t
}

; CHECK-LABEL: _outline ; field
; CHECK: ubit_extract
; CHECK-NOT: {{iand|shr}}
; CHECK: mend
define i32 @field(i32 %a) {
  %x = ashr i32 %a, 9
  %y = and i32 %x, 1023
  ret i32 %y
}
