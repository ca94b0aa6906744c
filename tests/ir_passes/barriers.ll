; What others may have written by the other side of a barrier is loaded again: `noalias` holds only for memory that
; nobody writes, or that the barrier isn't for.
; RUN: for O in 0 1 2 3; do %opt -t Deverel -o -O$O %s; done | FileCheck %s --check-prefix LOADS
; RUN: %opt -p zor-remove-noalias %s | FileCheck %s --check-prefix ATTRIBUTES
declare void @__zoril_barrier_global() convergent
declare void @__zoril_barrier_local() convergent
declare i32 @__atomic_add_gi32(i32 addrspace(1)*, i32)

; The barrier is for another memory.
; ATTRIBUTES: @__OpenCL_local_barrier_kernel(i32 addrspace(1)* noalias %p)
define void @__OpenCL_local_barrier_kernel(i32 addrspace(1)* noalias %p) {
  store i32 1, i32 addrspace(1)* %p
  call void @__zoril_barrier_local()
  ret void
}
; ATTRIBUTES: @__OpenCL_only_read_kernel(i32 addrspace(1)* noalias %p, i32 addrspace(1)* %q)
define void @__OpenCL_only_read_kernel(i32 addrspace(1)* noalias %p, i32 addrspace(1)* noalias %q) {
  %x = call i32 @reads(i32 addrspace(1)* %p)
  call void @both()
  store i32 %x, i32 addrspace(1)* %q
  ret void
}
define i32 @reads(i32 addrspace(1)* %p) {
  %variable = alloca i32 addrspace(1)*
  store i32 addrspace(1)* %p, i32 addrspace(1)** %variable
  %q = load i32 addrspace(1)*, i32 addrspace(1)** %variable
  %x = load i32, i32 addrspace(1)* %q
  ret i32 %x
}
define void @both() {
  call void @__zoril_barrier_local()
  call void @__zoril_barrier_global()
  ret void
}
; ATTRIBUTES: @__OpenCL_by_atomic_kernel(i32 addrspace(1)* %p)
define void @__OpenCL_by_atomic_kernel(i32 addrspace(1)* noalias %p) {
  %x = call i32 @__atomic_add_gi32(i32 addrspace(1)* %p, i32 1)
  call void @both()
  ret void
}
; ATTRIBUTES: @__OpenCL_returned_kernel(i32 addrspace(1)* %p)
define void @__OpenCL_returned_kernel(i32 addrspace(1)* noalias %p) {
  %q = call i32 addrspace(1)* @next(i32 addrspace(1)* %p)
  store i32 1, i32 addrspace(1)* %q
  call void @both()
  ret void
}
define i32 addrspace(1)* @next(i32 addrspace(1)* %p) {
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 1
  ret i32 addrspace(1)* %q
}

; The host's levels are tried by running it: tests/run/restrict_and_barriers.cl.
; LOADS: @__OpenCL_exchange_kernel
; LOADS: load i32
; LOADS: call void @__zoril_barrier_global
; LOADS: load i32
; LOADS: @__OpenCL_exchange_kernel
; LOADS: load i32
; LOADS: call void @__zoril_barrier_global
; LOADS: load i32
; LOADS: @__OpenCL_exchange_kernel
; LOADS: load i32
; LOADS: call void @__zoril_barrier_global
; LOADS: load i32
; LOADS: @__OpenCL_exchange_kernel
; LOADS: load i32
; LOADS: call void @__zoril_barrier_global
; LOADS: load i32
define void @__OpenCL_exchange_kernel(i32 addrspace(1)* noalias %p, i32 addrspace(1)* %out, i32 %i) {
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  %old = call i32 @__atomic_add_gi32(i32 addrspace(1)* %p, i32 1)
  %x = load i32, i32 addrspace(1)* %q
  call void @both()
  %y = load i32, i32 addrspace(1)* %q
  %d = sub i32 %x, %y
  store i32 %d, i32 addrspace(1)* %out
  ret void
}
