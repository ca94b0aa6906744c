; Neighbouring loads and stores of a kernel become vectors, for GPUs that gain by it.
; RUN: %opt -t Deverel %s | FileCheck %s --implicit-check-not='load float' --implicit-check-not='store float'
; RUN: %opt -t Deverel -o -memcombine-max-vec-gen=8 %s | FileCheck %s --check-prefix NARROW

; CHECK-LABEL: define void @__OpenCL_sum_kernel
; CHECK: load <4 x float>, <4 x float> addrspace(1)* {{.*}}, align 4
; NARROW-LABEL: define void @__OpenCL_sum_kernel
; NARROW-COUNT-2: load <2 x float>
declare i32 @get_global_id(i32)
define void @__OpenCL_sum_kernel(float addrspace(1)* %p, double addrspace(1)* %out) {
  %i = call i32 @get_global_id(i32 0)
  %i0 = shl i32 %i, 2
  %i1 = or i32 %i0, 1
  %i2 = add i32 %i0, 2
  %i3 = add i32 %i0, 3
  %p3 = getelementptr float, float addrspace(1)* %p, i32 %i3
  %x3 = load float, float addrspace(1)* %p3
  %p0 = getelementptr float, float addrspace(1)* %p, i32 %i0
  %x0 = load float, float addrspace(1)* %p0
  %p1 = getelementptr float, float addrspace(1)* %p, i32 %i1
  %x1 = load float, float addrspace(1)* %p1
  %p2 = getelementptr float, float addrspace(1)* %p, i32 %i2
  %x2 = load float, float addrspace(1)* %p2
  %a = fdiv float %x0, %x1
  %b = fdiv float %x2, %x3
  %c = fdiv float %a, %b
  %d = fpext float %c to double
  store double %d, double addrspace(1)* %out
  ret void
}

; What stands between two accesses may touch the same memory, and atomic ones stay alone.
; CHECK-LABEL: define void @__OpenCL_between_kernel
; CHECK: load i32
; CHECK: store i32
; CHECK: load i32
; CHECK: load atomic i32
; CHECK: load atomic i32
define void @__OpenCL_between_kernel(i32 addrspace(1)* %p, i32 addrspace(1)* %q) {
  %p1 = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %p2 = getelementptr i32, i32 addrspace(1)* %p, i32 2
  %p3 = getelementptr i32, i32 addrspace(1)* %p, i32 3
  %x = load i32, i32 addrspace(1)* %p
  store i32 7, i32 addrspace(1)* %q
  %y = load i32, i32 addrspace(1)* %p1
  %z = load atomic i32, i32 addrspace(1)* %p2 unordered, align 4
  %w = load atomic i32, i32 addrspace(1)* %p3 unordered, align 4
  %a = add i32 %x, %y
  %b = add i32 %a, %z
  %c = add i32 %b, %w
  store i32 %c, i32 addrspace(1)* %q
  ret void
}

; CHECK-LABEL: define void @__OpenCL_stores_kernel
; CHECK: %[[V:.*]] = shufflevector <3 x i32> %v, {{.*}} <i32 0, i32 1, i32 2, i32 undef>
; CHECK: %[[X:.*]] = insertelement <4 x i32> undef, i32 %x, i64 0
; CHECK: %[[W:.*]] = shufflevector <4 x i32> %[[X]], <4 x i32> %[[V]], <4 x i32> <i32 0, i32 4, i32 5, i32 6>
; CHECK: store <4 x i32> %[[W]]
; CHECK-NEXT: ret void
define void @__OpenCL_stores_kernel(i32 addrspace(1)* %p, i32 %x, <3 x i32> %v) {
  %p1 = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %p3 = bitcast i32 addrspace(1)* %p1 to <3 x i32> addrspace(1)*
  store <3 x i32> %v, <3 x i32> addrspace(1)* %p3, align 4
  store i32 %x, i32 addrspace(1)* %p
  ret void
}
