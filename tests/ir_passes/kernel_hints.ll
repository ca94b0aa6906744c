; Kernels that wait for memory most of the time, and those whose waves get in each other's way.
; RUN: %opt -t Deverel -p zorkernelperfhint %s | FileCheck %s
; CHECK: !zor.opencl.waves_per_simd_hint = !{[[KNOWN:[^,]+]], [[INDIRECT:[^,]+]], [[STRIDE:[^,]+]], [[WAVES:[^,]+]]}
; CHECK: !zor.opencl.memory_bound_kernels = !{[[BOUND:[^,]+]]}
; CHECK-DAG: [[KNOWN]] = !{void (i32 addrspace(1)*)* @__OpenCL_known_kernel, i32 3}
; CHECK-DAG: [[INDIRECT]] = !{void (i32 addrspace(1)*)* @__OpenCL_indirect_kernel, i32 0}
; CHECK-DAG: [[STRIDE]] = !{void (i32 addrspace(1)*)* @__OpenCL_stride_kernel, i32 0}
; CHECK-DAG: [[WAVES]] = !{void (i32 addrspace(1)*)* @__OpenCL_bound_kernel, i32 0}
; CHECK-DAG: [[BOUND]] = !{void (i32 addrspace(1)*)* @__OpenCL_bound_kernel}
!zor.opencl.waves_per_simd_hint = !{!0}
!0 = !{void (i32 addrspace(1)*)* @__OpenCL_known_kernel, i32 3}

; The source said what it wants.
define void @__OpenCL_known_kernel(i32 addrspace(1)* %p) {
  %i = load i32, i32 addrspace(1)* %p
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  store i32 1, i32 addrspace(1)* %q
  %x = add i32 %i, 1
  %y = add i32 %i, 1
  ret void
}
define void @__OpenCL_indirect_kernel(i32 addrspace(1)* %p) {
  %i = load i32, i32 addrspace(1)* %p
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  store i32 1, i32 addrspace(1)* %q
  %x = add i32 %i, 1
  ret void
}
define void @__OpenCL_stride_kernel(i32 addrspace(1)* %p) {
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 32
  store i32 1, i32 addrspace(1)* %p
  store i32 1, i32 addrspace(1)* %q
  %x = add i32 0, 1
  ret void
}
; Through a function: 4 of 7 instructions.
define void @stores(i32 addrspace(1)* %p) {
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 1
  store i32 1, i32 addrspace(1)* %p
  store i32 1, i32 addrspace(1)* %q
  store i32 2, i32 addrspace(1)* %q
  store i32 3, i32 addrspace(1)* %q
  ret void
}
define void @__OpenCL_bound_kernel(i32 addrspace(1)* %p) {
  call void @stores(i32 addrspace(1)* %p)
  ret void
}
