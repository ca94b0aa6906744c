; A kernel with the least that the back end wants to know about it, from LLVM IR to its result on all GPU families.
; RUN: %il -f +macro-call %s > %t && %run -t gpus -g 4 -l 4 %t f32:3 f32[]:1,2,3,4 f32[]:10,20,30,40 | FileCheck %s
; CHECK: f32[]:1,2,3,4
; CHECK: f32[]:13,26,39,52
target triple = "zoril-pc-unknown-zoropencl"

@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8*, i8*, i8*, i8*, i32 }] [{ i8*, i8*, i8*, i8*, i8*, i32 } { i8* bitcast (void (float, float addrspace(1)*, float addrspace(1)*)* @__OpenCL_saxpy_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null, i8* null, i8* null, i32 0 }], section "llvm.metadata"

declare <4 x i32> @__zoril_get_global_id_int() readnone

define void @__OpenCL_saxpy_kernel(float %a, float addrspace(1)* %x, float addrspace(1)* %y) {
  %ids = call <4 x i32> @__zoril_get_global_id_int()
  %i = extractelement <4 x i32> %ids, i32 0
  %px = getelementptr float, float addrspace(1)* %x, i32 %i
  %py = getelementptr float, float addrspace(1)* %y, i32 %i
  %xi = load float, float addrspace(1)* %px
  %yi = load float, float addrspace(1)* %py
  %product = fmul float %a, %xi
  %sum = fadd float %product, %yi
  store float %sum, float addrspace(1)* %py
  ret void
}
