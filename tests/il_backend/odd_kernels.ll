; Functions with the names that the text gives to a kernel's parts, an argument without content, and a name with two lines.
; RUN: %run -t gpus -k k %s i8:0 i32[]:1 | FileCheck --check-prefix SUM %s
; RUN: sed 's/_l_/_l\\0A;error:E000_/' %s > %t && %il -f +macro-call %t | FileCheck %s
; RUN: sed '/_l_/s/i32\([) ]\)/{ x86_mmx }\1/' %s > %t && not --crash %il -f +macro-call %t 2>&1 | FileCheck --check-prefix UNKNOWN %s
; RUN: echo 'target triple = "zoril-pc-unknown-zoropencl" define void @f(i32 addrspace(1)* byval(i32)) { ret void }' > %t
; RUN: not --crash %il %t 2>&1 | FileCheck --check-prefix ELSEWHERE %s
; SUM: i32[]:43
; CHECK: mcall({{[0-9]+}}) (), (r1) ; l_;error:E000
; UNKNOWN: has an argument that no GPU knows
; ELSEWHERE: A struct that is passed by value must lie in private memory.
target triple = "zoril-pc-unknown-zoropencl"
define internal i32 @k(i32 %x) noinline {
  %r = add i32 %x, 2
  ret i32 %r
}
define internal i32 @__OpenCL_k_stub(i32 %x) noinline {
  %r = add i32 %x, 40
  ret i32 %r
}
define void @__OpenCL_k_kernel({} %nothing, i32 addrspace(1)* %y) {
  %a = load i32, i32 addrspace(1)* %y
  %b = call i32 @k(i32 %a)
  %c = call i32 @__OpenCL_k_stub(i32 %b)
  store i32 %c, i32 addrspace(1)* %y
  ret void
}
define void @"__OpenCL_l_kernel"(i32 %n) {
  ret void
}
@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [2 x { i8*, i8* }] [
  { i8*, i8* } { i8* bitcast (void ({}, i32 addrspace(1)*)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) },
  { i8*, i8* } { i8* bitcast (void (i32)* @"__OpenCL_l_kernel" to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) }], section "llvm.metadata"
