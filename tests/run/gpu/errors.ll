; What only LLVM IR can ask for, and no GPU runs: the build log tells why.
; RUN: for k in semaphore:sema flat:event unlisted:event irreducible:event; do \
; RUN:   sed "s/internal void @${k%:*}(/void @__OpenCL_k_kernel(/; s/_KIND_t/_${k#*:}_t/" %s > %t.ll; \
; RUN:   not %run -t deverel %t.ll i32[]:1 i32:0 2>&1; done | FileCheck %s
; CHECK: E026:Semaphores not supported!
; CHECK: E028:Flat address is not supported!
; CHECK: E021:MemOp with no memory allocated!
; CHECK: E010:Irreducible ControlFlow Detected
target triple = "zoril-pc-unknown-zoropencl"
%struct._KIND_t = type opaque
define internal void @semaphore(i32 addrspace(1)* %y, %struct._KIND_t addrspace(1)* %s) {
  ret void
}
define internal void @flat(i32 addrspace(1)* %y, %struct._KIND_t addrspace(1)* %s) {
  %p = addrspacecast i32 addrspace(1)* %y to i32 addrspace(7)*
  store i32 1, i32 addrspace(7)* %p
  ret void
}
@array = internal addrspace(3) global i32 undef
define internal void @unlisted(i32 addrspace(1)* %y, %struct._KIND_t addrspace(1)* %s) {
  store volatile i32 1, i32 addrspace(3)* @array
  ret void
}
define internal void @irreducible(i32 addrspace(1)* %y, %struct._KIND_t addrspace(1)* %s) {
  %a = load volatile i32, i32 addrspace(1)* %y
  %c = icmp eq i32 %a, 0
  br i1 %c, label %left, label %right
left:
  store volatile i32 1, i32 addrspace(1)* %y
  br label %right
right:
  %b = load volatile i32, i32 addrspace(1)* %y
  %d = icmp eq i32 %b, 0
  br i1 %d, label %left, label %end
end:
  ret void
}
@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8* }] [{ i8*, i8* } { i8* bitcast (void (i32 addrspace(1)*, %struct._KIND_t addrspace(1)*)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) }], section "llvm.metadata"
