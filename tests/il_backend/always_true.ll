; A lane that no number can make false, beside one that isn't known: each is all ones where it's true.
; RUN: %run -t gpus %s i32[]:1,0 | FileCheck %s
; CHECK: i32[]:-1,0
target triple = "spir-unknown-unknown"
define spir_kernel void @k(<2 x i32> addrspace(1)* %p) {
  %x = load <2 x i32>, <2 x i32> addrspace(1)* %p
  %wide = zext <2 x i32> %x to <2 x i64>
  %is.less = icmp ult <2 x i64> %wide, <i64 -1, i64 5>
  %i = extractelement <2 x i32> %x, i32 1
  %lane = extractelement <2 x i1> %is.less, i32 %i
  %r = sext i1 %lane to i32
  %y = insertelement <2 x i32> %x, i32 %r, i32 0
  store <2 x i32> %y, <2 x i32> addrspace(1)* %p
  ret void
}
!opencl.kernels = !{!0}
!0 = !{void (<2 x i32> addrspace(1)*)* @k, !1, !2, !3, !4, !5}
!1 = !{!"kernel_arg_addr_space", i32 1}
!2 = !{!"kernel_arg_access_qual", !"none"}
!3 = !{!"kernel_arg_type", !"int2*"}
!4 = !{!"kernel_arg_base_type", !"int2*"}
!5 = !{!"kernel_arg_type_qual", !""}
