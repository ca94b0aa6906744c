; LLVM's own atomics, which nobody turns into IL, are refused by their names. A trap is one instruction.
; RUN: for x in fence atomicrmw; do sed "s/^; $x//" %s > %t.ll; not --crash %il -f +macro-call %t.ll 2>&1; done | FileCheck %s
; RUN: %il -f +macro-call %s | FileCheck --check-prefix TRAP %s
; CHECK: LLVM's own atomic operations: fence in f
; CHECK: LLVM's own atomic operations: atomicrmw in f
; TRAP: debugtrap
target triple = "zoril-pc-unknown-zoropencl"
declare void @llvm.trap()
define void @f(i32 addrspace(1)* %p) {
; fence  fence acquire
; atomicrmw  %x = atomicrmw add i32 addrspace(1)* %p, i32 1 acquire
  call void @llvm.trap()
  ret void
}
