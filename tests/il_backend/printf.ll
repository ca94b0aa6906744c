; A function whose formats have their numbers stays one: they stand in its own metadata.
; RUN: %il -f +macro-call %s | FileCheck %s
; CHECK: ;printf_fmt:0:1:4:5:x=%d\n;
; CHECK-NEXT: ;ARGEND:helper
; CHECK: mcall({{[0-9]+}}) (), (r1) ; helper
target triple = "zoril-pc-unknown-zoropencl"
@.str = internal addrspace(2) constant [6 x i8] c"x=%d\0A\00"
declare i32 @printf(i8 addrspace(2)*, ...)
define void @___dumpStringID(i32 %x) {
 ret void
}
define i32 @___dumpBytes_v1b32(i32 %x) {
 ret i32 4
}
define void @helper(i32 %x) {
  %n = call i32 (i8 addrspace(2)*, ...) @printf(i8 addrspace(2)* getelementptr ([6 x i8], [6 x i8] addrspace(2)* @.str, i32 0, i32 0), i32 %x)
  ret void
}
define void @__OpenCL_k_kernel(i32 addrspace(1)* %y) {
  %x = load i32, i32 addrspace(1)* %y
  call void @helper(i32 %x)
  ret void
}
@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8* }] [{ i8*, i8* } { i8* bitcast (void (i32 addrspace(1)*)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) }], section "llvm.metadata"
