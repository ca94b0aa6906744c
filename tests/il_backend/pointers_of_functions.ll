; What kernels hand to one parameter of a function that stays shares a UAV with it: one of its own, unless something else
; may point there.
; RUN: %il -f +macro-call %s | FileCheck %s
target triple = "zoril-pc-unknown-zoropencl"

; CHECK-LABEL: _outline ; put
; CHECK: uav_raw_store_id(12)
; CHECK-LABEL: _outline ; get
; CHECK: uav_raw_load_id(13)
; CHECK-LABEL: _outline ; unknown
; CHECK: uav_raw_load_id(11)
; CHECK: ;pointer:a:i32:1:1:0:uav:12
; CHECK: ;pointer:b:i32:1:1:16:uav:12
; CHECK: ;pointer:c:i32:1:1:32:uav:13
; CHECK: ;pointer:d:i32:1:1:48:uav:11
; CHECK: ;pointer:own:i32:1:1:64:uav:14
define void @put(i32 addrspace(1)* %p) noinline {
  store i32 1, i32 addrspace(1)* %p
  ret void
}
define i32 @get(i32 addrspace(1)* %p) noinline {
  %v = load i32, i32 addrspace(1)* %p
  ret i32 %v
}
define i32 @unknown(i32 addrspace(1)* %p) noinline {
  %v = load i32, i32 addrspace(1)* %p
  ret i32 %v
}
define void @__OpenCL_k_kernel(i32 addrspace(1)* noalias %a, i32 addrspace(1)* noalias %b, i32 addrspace(1)* noalias %c,
                               i32 addrspace(1)* noalias %d, i32 addrspace(1)* noalias %own, i32 %address) {
  call void @put(i32 addrspace(1)* %a)
  %next = getelementptr i32, i32 addrspace(1)* %b, i32 1
  call void @put(i32 addrspace(1)* %next)
  %x = call i32 @get(i32 addrspace(1)* %c)
  %y = call i32 @unknown(i32 addrspace(1)* %d)
  %any = inttoptr i32 %address to i32 addrspace(1)*
  %z = call i32 @unknown(i32 addrspace(1)* %any)
  %xy = add i32 %x, %y
  %xyz = add i32 %xy, %z
  store i32 %xyz, i32 addrspace(1)* %own
  ret void
}
; The annotation by which it counts as a kernel.
@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8*, i8*, i8* }] [{ i8*, i8*, i8*, i8* } {
  i8* bitcast (void (i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(1)*, i32)* @__OpenCL_k_kernel to i8*),
  i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null, i8* null }], section "llvm.metadata"
