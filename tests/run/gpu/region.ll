; An array in the memory that all groups share, and its atomics.
; RUN: for w in "" -w; do %run -t gpus $w %s i32[6]:0; done | FileCheck %s
; CHECK-COUNT-2: i32[]:11,20,-63491,4,1,2
target triple = "zoril-pc-unknown-zoropencl"
@a = internal addrspace(4) global [4 x i32] undef, align 16
define void @__OpenCL_k_kernel(i32 addrspace(1)* %y) {
  %p = getelementptr [4 x i32], [4 x i32] addrspace(4)* @a, i32 0, i32 0
  %p1 = getelementptr [4 x i32], [4 x i32] addrspace(4)* @a, i32 0, i32 1
  %v = bitcast [4 x i32] addrspace(4)* @a to <4 x i32> addrspace(4)*
  store <4 x i32> <i32 1, i32 2, i32 -3, i32 4>, <4 x i32> addrspace(4)* %v
  %b = bitcast [4 x i32] addrspace(4)* @a to i8 addrspace(4)*
  %b8 = getelementptr i8, i8 addrspace(4)* %b, i32 9
  store i8 7, i8 addrspace(4)* %b8
  %old = call i32 @__atomic_add_ri32(i32 addrspace(4)* %p, i32 10)
  %x = call i32 @__atomic_cmpxchg_ri32(i32 addrspace(4)* %p1, i32 2, i32 20)
  %w = load <4 x i32>, <4 x i32> addrspace(4)* %v
  %o = bitcast i32 addrspace(1)* %y to <4 x i32> addrspace(1)*
  store <4 x i32> %w, <4 x i32> addrspace(1)* %o, align 4
  %y4 = getelementptr i32, i32 addrspace(1)* %y, i32 4
  store i32 %old, i32 addrspace(1)* %y4
  %y5 = getelementptr i32, i32 addrspace(1)* %y, i32 5
  store i32 %x, i32 addrspace(1)* %y5
  ret void
}
declare i32 @__atomic_add_ri32(i32 addrspace(4)*, i32)
declare i32 @__atomic_cmpxchg_ri32(i32 addrspace(4)*, i32, i32)
@sgv = internal constant [1 x i8] zeroinitializer
@rvgv = internal constant [1 x i8*] [i8* addrspacecast (i8 addrspace(4)* bitcast ([4 x i32] addrspace(4)* @a to i8 addrspace(4)*) to i8*)]
@llvm.global.annotations = appending global [1 x { i8*, i8*, i8*, i8*, i8* }] [{ i8*, i8*, i8*, i8*, i8* } { i8* bitcast (void (i32 addrspace(1)*)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null, i8* null, i8* bitcast ([1 x i8*]* @rvgv to i8*) }], section "llvm.metadata"
