; How single operations look.
; RUN: %il -f +macro-call %s | FileCheck %s

; A module's own constants begin with l11, and each function has its own.
; CHECK-LABEL: ; twice
; CHECK: dcl_literal l11, 0x00000007, 0x00000007, 0x00000007, 0x00000007; f128:i128 3006477107930064771079
; CHECK-NOT: dcl_literal
; CHECK: mend ; twice
define i32 @twice(i32 %a) {
  %b = mul i32 %a, 7
  %c = xor i32 %b, 7
  ret i32 %c
}
; CHECK: dcl_literal l12, 0x00000007
define i32 @again(i32 %a) {
  %b = mul i32 %a, 7
  ret i32 %b
}

; CHECK-LABEL: ; difference
; CHECK: inegate
; CHECK-NEXT: iadd
define i32 @difference(i32 %a, i32 %b) {
  %c = sub i32 %a, %b
  ret i32 %c
}
; CHECK-LABEL: ; negative
; CHECK: inegate
; CHECK-NOT: iadd
; CHECK: mend ; negative
define i32 @negative(i32 %a) {
  %b = sub i32 0, %a
  ret i32 %b
}

; CHECK-LABEL: ; insert
; CHECK: iadd {{r[0-9]+}}, {{r[0-9]+}}.xy0w, {{r[0-9]+}}.00{{[xyzw]}}0
define <4 x i32> @insert(<4 x i32> %v, i32 %a) {
  %b = mul i32 %a, %a
  %w = insertelement <4 x i32> %v, i32 %b, i32 2
  ret <4 x i32> %w
}

; CHECK-LABEL: ; count
; CHECK: whileloop
; CHECK-NOT: continue
; CHECK: break_logical
; CHECK-NOT: break
; CHECK: endloop
; CHECK: mend ; count
define i32 @count(i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi i32 [ 1, %entry ], [ %product, %loop ]
  %product = mul i32 %sum, %n
  %next = add i32 %i, 1
  %more = icmp slt i32 %next, %n
  br i1 %more, label %loop, label %done
done:
  ret i32 %product
}

; CHECK-LABEL: ; assembly
; CHECK: {{[[:blank:]]}};#ASMSTART
; CHECK-NEXT: mov r200, r201
; CHECK-NEXT: {{[[:blank:]]}};#ASMEND
define void @assembly() {
  call void asm sideeffect "mov r200, r201", ""()
  ret void
}
