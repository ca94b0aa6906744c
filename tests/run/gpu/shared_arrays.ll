; A function that two kernels call has a local array; one of the kernels has another.
; RUN: for k in k l; do %run -t gpus -k $k %s i32[]:0 i32:1; done | FileCheck %s
; CHECK: i32[]:5
; CHECK: i32[]:1
target triple = "zoril-pc-unknown-zoropencl"
@shared = internal addrspace(3) global [4 x i32] undef
@own = internal addrspace(3) global [4 x i32] undef
define internal i32 @f(i32 %i) {
  %p = getelementptr [4 x i32], [4 x i32] addrspace(3)* @shared, i32 0, i32 %i
  store i32 1, i32 addrspace(3)* %p
  %v = load volatile i32, i32 addrspace(3)* %p
  ret i32 %v
}
define void @__OpenCL_k_kernel(i32 addrspace(1)* %y, i32 %i) {
  %p = getelementptr [4 x i32], [4 x i32] addrspace(3)* @own, i32 0, i32 %i
  store i32 5, i32 addrspace(3)* %p
  %v = call i32 @f(i32 %i)
  %w = load volatile i32, i32 addrspace(3)* %p
  store i32 %w, i32 addrspace(1)* %y
  ret void
}
define void @__OpenCL_l_kernel(i32 addrspace(1)* %y, i32 %i) {
  %v = call i32 @f(i32 %i)
  store i32 %v, i32 addrspace(1)* %y
  ret void
}
@sgv = internal constant [1 x i8] zeroinitializer
@lvgv1 = internal constant [2 x i8*] [i8* addrspacecast (i8 addrspace(3)* bitcast ([4 x i32] addrspace(3)* @own to i8 addrspace(3)*) to i8*), i8* addrspacecast (i8 addrspace(3)* bitcast ([4 x i32] addrspace(3)* @shared to i8 addrspace(3)*) to i8*)]
@lvgv2 = internal constant [1 x i8*] [i8* addrspacecast (i8 addrspace(3)* bitcast ([4 x i32] addrspace(3)* @shared to i8 addrspace(3)*) to i8*)]
@llvm.global.annotations = appending global [2 x { i8*, i8*, i8*, i8* }] [{ i8*, i8*, i8*, i8* } { i8* bitcast (void (i32 addrspace(1)*, i32)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null, i8* bitcast ([2 x i8*]* @lvgv1 to i8*) }, { i8*, i8*, i8*, i8* } { i8* bitcast (void (i32 addrspace(1)*, i32)* @__OpenCL_l_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null, i8* bitcast ([1 x i8*]* @lvgv2 to i8*) }], section "llvm.metadata"
