; Integers of 24 and 33 bits, where LLVM's own code is wrong: a funnel shift whose amount has something above its bits,
; and lanes that are chosen at run time.
; RUN: %il -f +macro-call %s > %t && %run -t gpus %t u32[]:12345678,16777211,3 u32[4]:0 | FileCheck %s
; CHECK: u32[]:
; CHECK: u32[]:3188607,10354687,3000000003,77
target triple = "zoril-pc-unknown-zoropencl"

@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8*, i8*, i8*, i8*, i32 }] [{ i8*, i8*, i8*, i8*, i8*, i32 } { i8* bitcast (void ([3 x i32] addrspace(1)*, [4 x i32] addrspace(1)*)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null, i8* null, i8* null, i32 0 }], section "llvm.metadata"

declare i24 @llvm.fshl.i24(i24, i24, i24)
declare i24 @llvm.fshr.i24(i24, i24, i24)

define void @__OpenCL_k_kernel([3 x i32] addrspace(1)* %in, [4 x i32] addrspace(1)* %out) {
  %words = load [3 x i32], [3 x i32] addrspace(1)* %in
  %x = extractvalue [3 x i32] %words, 0
  %y = extractvalue [3 x i32] %words, 1
  %i = extractvalue [3 x i32] %words, 2
  %a = trunc i32 %x to i24
  %b = trunc i32 %y to i24
  %count = add i24 %b, 12                       ; 7, and a carry
  %left = call i24 @llvm.fshl.i24(i24 %a, i24 %b, i24 %count)
  %right = call i24 @llvm.fshr.i24(i24 %a, i24 %b, i24 %count)

  %lane = extractelement <5 x i33> <i33 1, i33 2, i33 4, i33 7294967299, i33 5>, i32 %i
  %lane.word = trunc i33 %lane to i32
  %changed = insertelement <5 x i33> <i33 1, i33 2, i33 4, i33 8, i33 7>, i33 70, i32 %i
  %last = extractelement <5 x i33> %changed, i32 4
  %next = extractelement <5 x i33> %changed, i32 3
  %sum = add i33 %last, %next
  %sum.word = trunc i33 %sum to i32

  %left.word = zext i24 %left to i32
  %right.word = zext i24 %right to i32
  %r0 = insertvalue [4 x i32] undef, i32 %left.word, 0
  %r1 = insertvalue [4 x i32] %r0, i32 %right.word, 1
  %r2 = insertvalue [4 x i32] %r1, i32 %lane.word, 2
  %r3 = insertvalue [4 x i32] %r2, i32 %sum.word, 3
  store [4 x i32] %r3, [4 x i32] addrspace(1)* %out
  ret void
}
