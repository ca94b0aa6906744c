; The address spaces from 9 on are the constant buffers: here the second one, where a kernel's arguments lie.
; RUN: for w in "" -w; do %run -t gpus $w %s i32[8]:0 u32x4:67305985,2282194437,12,13 i32:5; done | FileCheck %s
; CHECK-COUNT-2: i32[]:12,-122,-30713,67305985,-2012772859,12,13,-2012772859
target triple = "zoril-pc-unknown-zoropencl"
define void @__OpenCL_k_kernel(i32 addrspace(1)* %y, <4 x i32> %v, i32 %i) {
  %byte = add i32 %i, 16
  %short = add i32 %i, 17
  %word = add i32 %i, 19
  %pb = inttoptr i32 %byte to i8 addrspace(10)*
  %b = load i8, i8 addrspace(10)* %pb
  %sb = sext i8 %b to i32
  %ps = inttoptr i32 %short to i16 addrspace(10)*
  %s = load i16, i16 addrspace(10)* %ps
  %ss = sext i16 %s to i32
  %pw = inttoptr i32 %word to i32 addrspace(10)*
  %w = load i32, i32 addrspace(10)* %pw
  %all = load <4 x i32>, <4 x i32> addrspace(10)* inttoptr (i32 16 to <4 x i32> addrspace(10)*), align 16
  %half = load i64, i64 addrspace(10)* inttoptr (i32 16 to i64 addrspace(10)*)
  %high = lshr i64 %half, 32
  %h = trunc i64 %high to i32
  %y1 = getelementptr i32, i32 addrspace(1)* %y, i32 1
  %y2 = getelementptr i32, i32 addrspace(1)* %y, i32 2
  %y3 = getelementptr i32, i32 addrspace(1)* %y, i32 3
  %y7 = getelementptr i32, i32 addrspace(1)* %y, i32 7
  %four = bitcast i32 addrspace(1)* %y3 to <4 x i32> addrspace(1)*
  store i32 %w, i32 addrspace(1)* %y
  store i32 %sb, i32 addrspace(1)* %y1
  store i32 %ss, i32 addrspace(1)* %y2
  store <4 x i32> %all, <4 x i32> addrspace(1)* %four, align 4
  store i32 %h, i32 addrspace(1)* %y7
  ret void
}
@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8* }] [{ i8*, i8* } { i8* bitcast (void (i32 addrspace(1)*, <4 x i32>, i32)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) }], section "llvm.metadata"
