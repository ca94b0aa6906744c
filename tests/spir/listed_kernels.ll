; What a list tells of a kernel is still known when its images have become those of one type.
; RUN: %opt -l -t Ilkmar %s | FileCheck %s
; CHECK: @llvm.image.annotations.__OpenCL_k_kernel = {{.*}} i32 2 }>]
target triple = "spir"
%opencl.image2d_wo_t = type opaque

define spir_kernel void @k(%opencl.image2d_wo_t addrspace(1)* %image) {
  ret void
}
!opencl.kernels = !{!0}
!0 = !{void (%opencl.image2d_wo_t addrspace(1)*)* @k, !1}
!1 = !{!"kernel_arg_access_qual", !"write_only"}
