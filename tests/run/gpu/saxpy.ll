; A kernel in LLVM IR, and one whose argument points to a list.
; RUN: for w in "" -w; do %run -t gpus $w -k saxpy -g 4 -l 4 %s f32:3 f32[]:1,2,3,4 f32[]:10,20,30,40; done | FileCheck %s
; CHECK-COUNT-2: f32[]:13,26,39,52
target triple = "zoril-pc-unknown-zoropencl"
define void @__OpenCL_saxpy_kernel(float %a, float addrspace(1)* %x, float addrspace(1)* %y) {
  %i = call i32 @get_global_id(i32 0)
  %px = getelementptr float, float addrspace(1)* %x, i32 %i
  %py = getelementptr float, float addrspace(1)* %y, i32 %i
  %vx = load float, float addrspace(1)* %px
  %vy = load float, float addrspace(1)* %py
  %product = fmul float %a, %vx
  %sum = fadd float %product, %vy
  store float %sum, float addrspace(1)* %py
  ret void
}
declare i32 @get_global_id(i32)

; RUN: %run -t gpus -k first %s i32[]:0,7 i32[1]:0 | FileCheck --check-prefix FIRST %s
; FIRST: i32[]:7
%Node = type { %Node addrspace(1)*, i32 }
define void @__OpenCL_first_kernel(%Node addrspace(1)* %list, i32 addrspace(1)* %y) {
  %place = getelementptr %Node, %Node addrspace(1)* %list, i32 0, i32 1
  %value = load i32, i32 addrspace(1)* %place
  store i32 %value, i32 addrspace(1)* %y
  ret void
}
@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [2 x { i8*, i8* }] [
  { i8*, i8* } { i8* bitcast (void (float, float addrspace(1)*, float addrspace(1)*)* @__OpenCL_saxpy_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) },
  { i8*, i8* } { i8* bitcast (void (%Node addrspace(1)*, i32 addrspace(1)*)* @__OpenCL_first_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) }], section "llvm.metadata"
