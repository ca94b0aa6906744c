; Counters that all groups share: each work-item draws a number of its own from both.
; RUN: %run -t gpus -g 128 -l 64 %s i32:0 i32[128]:-1 i32:0 | FileCheck %s
; RUN: sed 's/alloc(%struct._counter32_t addrspace(1)\* %second/consume(%struct._counter32_t addrspace(1)* %first/' %s > %t.ll; \
; RUN:   not %run -t deverel %t.ll i32:0 i32[128]:0 i32:0 2>&1 | FileCheck --check-prefix BOTH %s
; CHECK: i32[]:0,1,2,3,{{.*}},126,127
; BOTH: E023:Illegal Inc+Dec to same counter!
target triple = "zoril-pc-unknown-zoropencl"
%struct._counter32_t = type opaque
define void @__OpenCL_k_kernel(%struct._counter32_t addrspace(1)* %first, i32 addrspace(1)* %y, %struct._counter32_t addrspace(1)* %second) {
  %n = call i32 @__zoril_append_alloc(%struct._counter32_t addrspace(1)* %first)
  %p = getelementptr i32, i32 addrspace(1)* %y, i32 %n
  %m = call i32 @__zoril_append_alloc(%struct._counter32_t addrspace(1)* %second)
  store i32 %m, i32 addrspace(1)* %p
  ret void
}
declare i32 @__zoril_append_alloc(%struct._counter32_t addrspace(1)*)
declare i32 @__zoril_append_consume(%struct._counter32_t addrspace(1)*)
@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8* }] [{ i8*, i8* } { i8* bitcast (void (%struct._counter32_t addrspace(1)*, i32 addrspace(1)*, %struct._counter32_t addrspace(1)*)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) }], section "llvm.metadata"
