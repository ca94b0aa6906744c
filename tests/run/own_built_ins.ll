; A function that the program defines is no built-in one, whatever it is called and whatever it takes.
; RUN: grep -v ^target %s > any.ll; %run any.ll f32[]:7,0,0 | FileCheck %s
; RUN: %run -w -t gpus %s f32[]:7,0,0 | FileCheck %s
; CHECK: f32[]:9,1,17
target datalayout = "e-p:64:64:64-i64:64:64-v16:16:16-v24:32:32-v32:32:32-v48:64:64-v64:64:64-v96:128:128-v128:128:128-v192:256:256-v256:256:256-v512:512:512-v1024:1024:1024"
target triple = "spir64-unknown-unknown"

define spir_func float @_Z6powerfff(float %a, float %b) noinline {
  %1 = fadd float %a, %b
  ret float %1
}

define spir_func float @_Z3sinf(float %a) noinline {
  %1 = fadd float %a, 1.0
  ret float %1
}

define spir_func i32 @_Z3powii(i32 %a, i32 %b) noinline {
  %1 = add i32 %a, %b
  ret i32 %1
}

define spir_func float @printf(float %a) noinline {
  %1 = fadd float %a, 1.0
  ret float %1
}

define spir_kernel void @k(float addrspace(1)* %o) {
  %v = load float, float addrspace(1)* %o
  %1 = call spir_func float @_Z6powerfff(float %v, float 2.0)
  store float %1, float addrspace(1)* %o
  %o1 = getelementptr float, float addrspace(1)* %o, i64 1
  %2 = call spir_func float @_Z3sinf(float 0.0)
  store float %2, float addrspace(1)* %o1
  %o2 = getelementptr float, float addrspace(1)* %o, i64 2
  %n = fptosi float %1 to i32
  %3 = call spir_func i32 @_Z3powii(i32 %n, i32 7)
  %4 = sitofp i32 %3 to float
  %5 = call spir_func float @printf(float %4)
  store float %5, float addrspace(1)* %o2
  ret void
}

!opencl.kernels = !{!0}
!0 = !{void (float addrspace(1)*)* @k, !1, !2, !3, !4, !5}
!1 = !{!"kernel_arg_addr_space", i32 1}
!2 = !{!"kernel_arg_access_qual", !"none"}
!3 = !{!"kernel_arg_type", !"float*"}
!4 = !{!"kernel_arg_base_type", !"float*"}
!5 = !{!"kernel_arg_type_qual", !""}
