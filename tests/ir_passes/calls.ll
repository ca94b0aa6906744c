; Without kernels, the functions that others may call are what a program is for.
; RUN: split-file %s %t && cd %t && %opt library_of_functions.ll | FileCheck %s --check-prefix FUNCTIONS
; RUN: split-file %s %t && cd %t && for t in host Deverel; do for O in 0 2; do \
; RUN:   %opt -t $t -o -O$O kernel.ll; done; done | FileCheck %s --check-prefix KERNEL

;--- library_of_functions.ll
; FUNCTIONS: define i32 @f
define i32 @f(i32 %x) {
  ret i32 %x
}

;--- kernel.ll
; Calls get their function's convention, however both came about. GPUs have no calls, at any level.
; KERNEL: target triple = "{{x86|i686}}
; KERNEL: define internal i32 @f
; KERNEL: define void @__OpenCL_k_kernel
; KERNEL: call i32 @f(
; KERNEL: target triple = "{{x86|i686}}
; KERNEL: define void @__OpenCL_k_kernel
; KERNEL-NOT: @f
; KERNEL-NOT: unreachable
; KERNEL: target triple = "zoril
; KERNEL: define void @__OpenCL_k_kernel
; KERNEL-NOT: @f
; KERNEL: target triple = "zoril
; KERNEL: define void @__OpenCL_k_kernel
; KERNEL-NOT: @f
; KERNEL-NOT: unreachable
; KERNEL: ret void
define spir_func i32 @f(i32 %x) {
  %y = mul i32 %x, %x
  ret i32 %y
}
define void @__OpenCL_k_kernel(i32 addrspace(1)* %p) {
  %x = load i32, i32 addrspace(1)* %p
  %y = call i32 @f(i32 %x)
  store i32 %y, i32 addrspace(1)* %p
  ret void
}
