; p[g][i] and p[g + i + 1] aren't neighbours, though g is a constant without a number in both.
; RUN: %opt -p share-addresses %s | FileCheck %s
; CHECK: getelementptr [100 x float], {{.*}} i64 ptrtoint ({{.*}}@g to i64), i64 %i
target datalayout = "e-p:64:64:64-i64:64:64"
@g = external addrspace(1) global i8
define float @f([100 x float] addrspace(1)* %p, i64 %i) {
  %a = getelementptr [100 x float], [100 x float] addrspace(1)* %p, i64 ptrtoint (i8 addrspace(1)* @g to i64), i64 %i
  %s = add i64 %i, ptrtoint (i8 addrspace(1)* @g to i64)
  %t = add i64 %s, 1
  %b = getelementptr [100 x float], [100 x float] addrspace(1)* %p, i64 %t
  %c = bitcast [100 x float] addrspace(1)* %b to float addrspace(1)*
  %x = load float, float addrspace(1)* %a
  %y = load float, float addrspace(1)* %c
  %z = fadd float %x, %y
  ret float %z
}
