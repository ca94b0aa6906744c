; What SPIR leaves open, what belongs to the program, and how hosts know a kernel.
; RUN: sed 's/spir64/spir/; s/i64/i32/g' %s > %t.x86.ll; cp %s %t.x86-64.ll
; RUN: %run -k k %t.%host.ll i32[9]:5,9 | FileCheck --check-prefix RESULT %s
; RUN: %run -t gpus -k k %t.x86.ll i32[9]:5,9 | FileCheck --check-prefix RESULT %s
; RUN: %run -t gpus -w -k k %s i32[9]:5,9 | FileCheck --check-prefix RESULT %s
; RUN: test %host = x86 || %opt -l %s | FileCheck %s
target triple = "spir64-unknown-unknown"

; RESULT: i32[]:42,9,254,120,1,-1,-7,9,0
define spir_kernel void @k(i32 addrspace(1)* %p) {
  %n = call spir_func i64 @_Z16__spir_sizet_addmm(i64 40, i64 2)
  %sum = call spir_func i32 @__spir_sizet_convert_i32(i64 %n)
  store i32 %sum, i32 addrspace(1)* %p

  %n8 = call spir_func i64 @__spir_sizet_not(i64 1)
  %byte = call spir_func i8 @__spir_sizet_convert_i8(i64 %n8)
  %byte32 = zext i8 %byte to i32
  %p2 = getelementptr i32, i32 addrspace(1)* %p, i32 2
  store i32 %byte32, i32 addrspace(1)* %p2

  %version = call spir_func i32 @_Z21__spir_opencl_versionv()
  %p3 = getelementptr i32, i32 addrspace(1)* %p, i32 3
  store i32 %version, i32 addrspace(1)* %p3
  %little = call spir_func i32 @__spir_endian_little()
  %p4 = getelementptr i32, i32 addrspace(1)* %p, i32 4
  store i32 %little, i32 addrspace(1)* %p4

  %less = call spir_func i32 @__spir_sizet_cmp(i64 3, i64 4, i32 36)
  %p5 = getelementptr i32, i32 addrspace(1)* %p, i32 5
  store i32 %less, i32 addrspace(1)* %p5

  %own = call spir_func i32 @_Z3maxii(i32 3, i32 4)
  %p6 = getelementptr i32, i32 addrspace(1)* %p, i32 6
  store i32 %own, i32 addrspace(1)* %p6

  %size = call spir_func i32 @__spir_size_of_sizet()
  %pointer_size = call spir_func i32 @_Z22__spir_size_of_pointerv()
  %end = getelementptr i32*, i32** null, i32 1
  %known_size = ptrtoint i32** %end to i32
  %wrong = sub i32 %size, %known_size
  %wrong_pointer = sub i32 %pointer_size, %known_size
  %any_wrong = or i32 %wrong, %wrong_pointer
  %p8 = getelementptr i32, i32 addrspace(1)* %p, i32 8
  store i32 %any_wrong, i32 addrspace(1)* %p8
  ret void
}
define spir_func i32 @_Z3maxii(i32 %a, i32 %b) {
  %sum = add i32 %a, %b
  %r = sub i32 0, %sum
  ret i32 %r
}
declare spir_func i64 @_Z16__spir_sizet_addmm(i64, i64)
declare spir_func i32 @__spir_sizet_convert_i32(i64)
declare spir_func i64 @__spir_sizet_not(i64)
declare spir_func i8 @__spir_sizet_convert_i8(i64)
declare spir_func i32 @__spir_sizet_cmp(i64, i64, i32)
declare spir_func i32 @__spir_size_of_sizet()
declare spir_func i32 @_Z22__spir_size_of_pointerv()
declare spir_func i32 @_Z21__spir_opencl_versionv()
declare spir_func i32 @__spir_endian_little()

; A row for each argument, one for its type, and the last: 52 + 5 * 20 bytes and two words in front.
; CHECK: @__OpenCL_described_metadata = global <{{.*}}> <{ i64 164, i64 0, <{ i64, i64, i64 }> <{ i64 8, i64 1, i64 1 }>,
; CHECK-SAME: <{ i32 7, i32 3, i32 12,
; CHECK-SAME: <{ i32 0, i32 0, i32 0,
; CHECK-SAME: <{ i32 3, i32 0, i32 0,
; CHECK-SAME: <{ i32 0, i32 0, i32 0,
; CHECK-SAME: zeroinitializer] }>, align 8
define spir_kernel void @described(float addrspace(1)* %p, i32 %n) { ret void }
!opencl.kernels = !{!0, !5}
!0 = !{void (float addrspace(1)*, i32)* @described, !1, !2, !3, !4}
!1 = !{!"kernel_arg_access_qual", !"none", !"none"}
!2 = !{!"kernel_arg_type", !"float*", !"int"}
!3 = !{!"kernel_arg_type_qual", !"const restrict", !""}
!4 = !{!"reqd_work_group_size", i32 8, i32 1, i32 1}

; A group's size that says too little is none.
!5 = !{void (i32 addrspace(1)*)* @k, !6}
!6 = !{!"reqd_work_group_size", i32 4}
