; A function may change the struct that it gets by value: its caller's stays as it is. The call of @kept stays a call.
; And what it changes by other pointers, found in memory, may be its caller's: the copy stays.
; RUN: %run -t gpus %s i32[]:3,4,0,0,0,0,0 | FileCheck %s
; CHECK: i32[]:3,4,20,20,3,4,65
target triple = "zoril-pc-unknown-zoropencl"
%S = type { i32, [99 x i32] }
define internal i32 @kept(%S* byval(%S) %s) noinline {
  %last = getelementptr %S, %S* %s, i32 0, i32 1, i32 98
  %a = load volatile i32, i32* %last
  %b = add i32 %a, 1
  store volatile i32 %b, i32* %last
  %c = mul i32 %b, 4
  ret i32 %c
}
define internal i32 @inlined(%S* byval(%S) %s) {
  %last = getelementptr %S, %S* %s, i32 0, i32 1, i32 98
  %a = call i32 @kept(%S* byval(%S) %s)
  store volatile i32 %a, i32* %last
  ret i32 %a
}
define internal i32 @through(%S* byval(%S) %s, i32** readonly %place) noinline {
  %last = getelementptr %S, %S* %s, i32 0, i32 1, i32 98
  %callers = load i32*, i32** %place
  store i32 9, i32* %callers
  %a = load i32, i32* %last
  ret i32 %a
}
@table = internal constant { i32 } { i32 5 }
define internal i32 @changed({ i32 }* byval({ i32 }) %s) noinline {
  %place = getelementptr { i32 }, { i32 }* %s, i32 0, i32 0
  %a = load volatile i32, i32* %place
  %b = add i32 %a, 1
  store volatile i32 %b, i32* %place
  ret i32 %b
}
define void @__OpenCL_k_kernel(i32 addrspace(1)* %y) {
  %s = alloca %S
  %last = getelementptr %S, %S* %s, i32 0, i32 1, i32 98
  %y1 = getelementptr i32, i32 addrspace(1)* %y, i32 1
  %y2 = getelementptr i32, i32 addrspace(1)* %y, i32 2
  %y3 = getelementptr i32, i32 addrspace(1)* %y, i32 3
  %y4 = getelementptr i32, i32 addrspace(1)* %y, i32 4
  %value = load i32, i32 addrspace(1)* %y1
  store i32 %value, i32* %last
  %a = call i32 @kept(%S* byval(%S) %s)
  store i32 %a, i32 addrspace(1)* %y2
  %b = call i32 @inlined(%S* byval(%S) %s)
  store i32 %b, i32 addrspace(1)* %y3
  %after = load volatile i32, i32* %last
  %c = sub i32 %after, 1
  store i32 %c, i32 addrspace(1)* %y4
  %place = alloca i32*
  store i32* %last, i32** %place
  %y5 = getelementptr i32, i32 addrspace(1)* %y, i32 5
  %d = call i32 @through(%S* byval(%S) %s, i32** %place)
  store i32 %d, i32 addrspace(1)* %y5
  %y6 = getelementptr i32, i32 addrspace(1)* %y, i32 6
  %e = call i32 @changed({ i32 }* byval({ i32 }) @table)
  %ten = mul i32 %e, 10
  %still = load volatile i32, i32* getelementptr ({ i32 }, { i32 }* @table, i32 0, i32 0)
  %f = add i32 %ten, %still
  store i32 %f, i32 addrspace(1)* %y6
  ret void
}
@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8* }] [{ i8*, i8* } { i8* bitcast (void (i32 addrspace(1)*)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) }], section "llvm.metadata"
