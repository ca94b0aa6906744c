; Constants made of several addresses in local memory, as LLVM stores two pointers at once.
; RUN: sed 's/spir64/spir/; s/i64/i32/g' %s > %t.x86.ll; cp %s %t.x86-64.ll
; RUN: (%run %t.%host.ll i32[]:0,1; %run -t gpus %t.x86.ll i32[]:0,1; %run -t gpus -w %s i32[]:0,1) | FileCheck %s
; CHECK-COUNT-3: i32[]:7,3
target triple = "spir64"
@k.a = internal addrspace(3) global [2 x i32] undef
@k.b = internal addrspace(3) global [2 x i32] undef

define spir_kernel void @k(i32 addrspace(1)* %p) {
  store i32 3, i32 addrspace(3)* getelementptr ([2 x i32], [2 x i32] addrspace(3)* @k.a, i64 0, i64 1)
  store i32 7, i32 addrspace(3)* getelementptr ([2 x i32], [2 x i32] addrspace(3)* @k.b, i64 0, i64 1)
  %both = alloca [2 x i32 addrspace(3)*]
  %pair = bitcast [2 x i32 addrspace(3)*]* %both to <2 x i32 addrspace(3)*>*
  store <2 x i32 addrspace(3)*> <i32 addrspace(3)* getelementptr ([2 x i32], [2 x i32] addrspace(3)* @k.a, i64 0, i64 1),
    i32 addrspace(3)* getelementptr ([2 x i32], [2 x i32] addrspace(3)* @k.b, i64 0, i64 1)>, <2 x i32 addrspace(3)*>* %pair
  %next = getelementptr i32, i32 addrspace(1)* %p, i64 1
  %index = load i32, i32 addrspace(1)* %next
  %chosen = getelementptr [2 x i32 addrspace(3)*], [2 x i32 addrspace(3)*]* %both, i64 0, i32 %index
  %place = load i32 addrspace(3)*, i32 addrspace(3)** %chosen
  %x = load i32, i32 addrspace(3)* %place
  store i32 %x, i32 addrspace(1)* %p
  %structure = insertvalue { i32 addrspace(3)*, i32 } { i32 addrspace(3)*
    getelementptr ([2 x i32], [2 x i32] addrspace(3)* @k.a, i64 0, i64 1), i32 0 }, i32 %x, 1
  %field = extractvalue { i32 addrspace(3)*, i32 } %structure, 0
  %y = load i32, i32 addrspace(3)* %field
  store i32 %y, i32 addrspace(1)* %next
  ret void
}
