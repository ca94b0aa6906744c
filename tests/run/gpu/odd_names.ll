; Variables without names are several, and names may hold any characters.
; RUN: %run -t gpus %s i32[]:1 | FileCheck %s
; CHECK: i32[]:21
target triple = "spir"
@0 = internal addrspace(2) constant [2 x i32] [i32 2, i32 3]
@1 = internal addrspace(2) constant [2 x i32] [i32 5, i32 7]

define i32 @"f<x>::g h"(i32 %x, i32 %y) noinline {
  %z = mul i32 %x, %y
  ret i32 %z
}
define spir_kernel void @k(i32 addrspace(1)* %p) {
  %i = load i32, i32 addrspace(1)* %p
  %a = getelementptr [2 x i32], [2 x i32] addrspace(2)* @0, i32 0, i32 %i
  %b = getelementptr [2 x i32], [2 x i32] addrspace(2)* @1, i32 0, i32 %i
  %x = load i32, i32 addrspace(2)* %a
  %y = load i32, i32 addrspace(2)* %b
  %z = call i32 @"f<x>::g h"(i32 %x, i32 %y)
  store i32 %z, i32 addrspace(1)* %p
  ret void
}
