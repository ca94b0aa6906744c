; p[i] and p[i + 1] are neighbours for an unsigned i, too, unless i + 1 can overflow. So they are for a signed one that LLVM
; extends without its sign, as it isn't negative.
; RUN: %opt -w -t Deverel -p share-addresses %s | FileCheck %s
target datalayout = "e-p:64:64:64-i64:64:64"

; CHECK-LABEL: @unsigned
; CHECK: [[P:%.*]] = getelementptr float, float addrspace(1)* %p, i64 {{%.*}}
; CHECK: getelementptr float, float addrspace(1)* [[P]], i64 1
define float @unsigned(float addrspace(1)* %p, i32 %i) {
  %i64 = zext i32 %i to i64
  %next = add nuw i32 %i, 1
  %next64 = zext i32 %next to i64
  %a = getelementptr float, float addrspace(1)* %p, i64 %i64
  %b = getelementptr float, float addrspace(1)* %p, i64 %next64
  %x = load float, float addrspace(1)* %a
  %y = load float, float addrspace(1)* %b
  %z = fadd float %x, %y
  ret float %z
}

; CHECK-LABEL: @overflowing
; CHECK: getelementptr float, float addrspace(1)* %p, i64 %i64
; CHECK: getelementptr float, float addrspace(1)* %p, i64 %next64
define float @overflowing(float addrspace(1)* %p, i32 %i) {
  %i64 = zext i32 %i to i64
  %next = add nsw i32 %i, 1
  %next64 = zext i32 %next to i64
  %a = getelementptr float, float addrspace(1)* %p, i64 %i64
  %b = getelementptr float, float addrspace(1)* %p, i64 %next64
  %x = load float, float addrspace(1)* %a
  %y = load float, float addrspace(1)* %b
  %z = fadd float %x, %y
  ret float %z
}

; CHECK-LABEL: @both
; CHECK: [[P:%.*]] = getelementptr float, float addrspace(1)* %p, i64 {{%.*}}
; CHECK: getelementptr float, float addrspace(1)* [[P]], i64 1
define float @both(float addrspace(1)* %p, i32 %n) {
  %i = and i32 %n, 255
  %i64 = sext i32 %i to i64
  %next = add nuw nsw i32 %i, 1
  %next64 = zext i32 %next to i64
  %a = getelementptr float, float addrspace(1)* %p, i64 %i64
  %b = getelementptr float, float addrspace(1)* %p, i64 %next64
  %x = load float, float addrspace(1)* %a
  %y = load float, float addrspace(1)* %b
  %z = fadd float %x, %y
  ret float %z
}
