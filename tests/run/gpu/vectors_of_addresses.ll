; A table whose elements are found through a vector of addresses, beside private memory.
; RUN: %run -t gpus %s i32[]:1 | FileCheck %s
; CHECK: i32[]:15
target triple = "spir"
@table = internal global [2 x i32] [i32 3, i32 5]

define spir_kernel void @k(i32 addrspace(1)* %p) {
  %own = alloca [2 x i32]
  %i = load i32, i32 addrspace(1)* %p
  %a = getelementptr [2 x i32], [2 x i32]* %own, i32 0, i32 %i
  store i32 3, i32* %a
  %is = icmp eq i32 %i, 1
  %either = select i1 %is, i32* %a, i32* getelementptr ([2 x i32], [2 x i32]* @table, i32 0, i32 0)
  %x = load i32, i32* %either
  %indices = insertelement <2 x i32> zeroinitializer, i32 %i, i32 %i
  %places = getelementptr [2 x i32], [2 x i32]* @table, i32 0, <2 x i32> %indices
  %b = extractelement <2 x i32*> %places, i32 %i
  %y = load i32, i32* %b
  %z = mul i32 %x, %y
  store i32 %z, i32 addrspace(1)* %p
  ret void
}
