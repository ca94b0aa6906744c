; Constants that hold each other's addresses are read when one of them is, and so is what else they lead to, whatever use is looked at first.
; RUN: %il %s | FileCheck %s
; CHECK: ;#DATASTART:48
; CHECK-NEXT: ;#i32:32:1:5
; CHECK-NEXT: ;#struct:16:12:7:0:0:0:16:0:0:0:32:0:0:0
target triple = "zoril-pc-unknown-zoropencl"
%Node = type { i32, %Node addrspace(2)*, i32 addrspace(2)* }
@ring = addrspace(2) constant %Node { i32 7, %Node addrspace(2)* @ring, i32 addrspace(2)* @held }
@held = addrspace(2) constant i32 5
define void @__OpenCL_k_kernel(i32 addrspace(1)* %p) {
  %v = load i32, i32 addrspace(2)* getelementptr inbounds (%Node, %Node addrspace(2)* @ring, i32 0, i32 0)
  store i32 %v, i32 addrspace(1)* %p
  ret void
}
uselistorder %Node addrspace(2)* @ring, { 1, 0 }
