; LLVM's own atomics, which nobody turns into IL, are refused by their names, and the target's own functions where a
; program declares them with other types. A trap is one instruction.
; RUN: for x in fence atomicrmw more wide result image; do sed "s/^; $x//" %s > %t.ll; not --crash %il -f +macro-call %t.ll 2>&1; done | FileCheck %s
; RUN: %il -f +macro-call %s | FileCheck --check-prefix TRAP %s
; CHECK: LLVM's own atomic operations: fence in f
; CHECK: LLVM's own atomic operations: atomicrmw in f
; CHECK: Cannot select: {{.*}}atomic.add.gi32
; CHECK: Cannot select: {{.*}}atomic.sub.gi32
; CHECK: Cannot select: {{.*}}barrier
; CHECK: Cannot select: {{.*}}image2d.read.norm
; TRAP: debugtrap
target triple = "zoril-pc-unknown-zoropencl"
declare void @llvm.trap()
declare i32 @__atomic_add_gi32(i32 addrspace(1)*, i32, i32)
declare i32 @__atomic_sub_gi32(i32 addrspace(1)*, i64)
declare i32 @__zoril_barrier()
declare <4 x float> @__zoril_image2d_read_norm(i32, i32)
define void @f(i32 addrspace(1)* %p) {
; fence  fence acquire
; atomicrmw  %x = atomicrmw add i32 addrspace(1)* %p, i32 1 acquire
; more  %x = call i32 @__atomic_add_gi32(i32 addrspace(1)* %p, i32 1, i32 2)
; wide  %x = call i32 @__atomic_sub_gi32(i32 addrspace(1)* %p, i64 1)
; result  %x = call i32 @__zoril_barrier() store volatile i32 %x, i32 addrspace(1)* %p
; image  %x = call <4 x float> @__zoril_image2d_read_norm(i32 0, i32 0)
  call void @llvm.trap()
  ret void
}
