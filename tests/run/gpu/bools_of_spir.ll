; A bool is i1 in SPIR and i8 from source. Functions of one kind call those of the other.
; RUN: %run -t gpus %s i32[]:0 | FileCheck %s
; CHECK: i32[]:511
target triple = "zoril-pc-unknown-zoropencl"
define zeroext i8 @isnt(i8 zeroext %b) {
  %r = xor i8 %b, 1
  ret i8 %r
}
@table = internal constant [2 x i32] [i32 400, i32 500]
define i32 @read(i32* %p, i8 zeroext %b) noinline {
  %i = zext i8 %b to i32
  %q = getelementptr i32, i32* %p, i32 %i
  %r = load i32, i32* %q
  ret i32 %r
}
define void @__OpenCL_k_kernel(i32 addrspace(1)* %y) {
  %t = call zeroext i1 bitcast (i8 (i8)* @isnt to i1 (i1)*)(i1 zeroext false)
  %f = call zeroext i1 bitcast (i8 (i8)* @isnt to i1 (i1)*)(i1 zeroext true)
  %v = select i1 %t, i32 1, i32 0
  %w = select i1 %f, i32 0, i32 10
  %sum = add i32 %v, %w
  %p = getelementptr [2 x i32], [2 x i32]* @table, i32 0, i32 0
  %r = call i32 bitcast (i32 (i32*, i8)* @read to i32 (i32*, i1)*)(i32* %p, i1 zeroext true)
  %all = add i32 %sum, %r
  store i32 %all, i32 addrspace(1)* %y
  ret void
}
@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8*, i8* }] [{ i8*, i8*, i8* } { i8* bitcast (void (i32 addrspace(1)*)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null }], section "llvm.metadata"
