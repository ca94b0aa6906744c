; Attributes, images, constants, and names that would break a line. Rows of another shape are passed over.
; RUN: %il -c deverel -O 1 %s | FileCheck --match-full-lines %s
target triple = "zoril-pc-unknown-zoropencl"

; CHECK: dcl_num_thread_per_group 16, 16, 1
; CHECK: dcl_literal l9, 16, 16, 1, 0xFFFFFFFF
; CHECK-NEXT: imad r1021.xyz0, r1023.xyzz, l9.xyzz, r1022.xyzz
; CHECK: dcl_resource_id(0)_type(2d)_fmtx(unknown)_fmty(unknown)_fmtz(unknown)_fmtw(unknown)
; CHECK-NEXT: dcl_typed_uav_id(0)_type(2d)_fmtx(uint)
; CHECK: ;cws:16:16:1
; CHECK: ;membound:1
; CHECK-NEXT: ;WavesPerSimdHint:3
; CHECK: ;image:a:2D:RO:0:1:0
; CHECK-NEXT: ;image:b:2D:WO:0:1:32
; CHECK-NEXT: ;value:c__error_E000:i32:1:1:64
; CHECK: ;printf_fmt:0:1:4:5:x=%d\n;
; CHECK: .global@constants:0
; CHECK-NEXT: .global@empty:16
; CHECK: ;#DATASTART:64
; CHECK-NEXT: ;#float:0:4:1065353216:1073741824:1077936128:1082130432
; CHECK-NEXT: ;#struct:16:8:0:0:0:0:0:0:0:0
; CHECK-NEXT: ;#struct:32:8:1:0:0:0:2:0:0:0
; CHECK-NEXT: ;#i32:48:4:7:0:0:0
; CHECK-NEXT: ;#DATAEND
%struct._image2d_t = type opaque
@constants = addrspace(2) constant [4 x float] [float 1.0, float 2.0, float 3.0, float 4.0]
@empty = addrspace(2) constant { i8, i32 } zeroinitializer
@filled = addrspace(2) constant { i8, i32 } { i8 1, i32 2 }
@sparse = addrspace(2) constant <{ [1 x i32], [3 x i32] }> <{ [1 x i32] [i32 7], [3 x i32] zeroinitializer }>
define void @__OpenCL_images_kernel(%struct._image2d_t addrspace(1)* %a, %struct._image2d_t addrspace(1)* %b, i32 %"c\0A;error:E000") {
  %x = load float, float addrspace(2)* getelementptr ([4 x float], [4 x float] addrspace(2)* @constants, i32 0, i32 1)
  %y = load i8, i8 addrspace(2)* getelementptr ({ i8, i32 }, { i8, i32 } addrspace(2)* @empty, i32 0, i32 0)
  %z = load i8, i8 addrspace(2)* getelementptr ({ i8, i32 }, { i8, i32 } addrspace(2)* @filled, i32 0, i32 0)
  %s = load i32, i32 addrspace(2)* getelementptr (<{ [1 x i32], [3 x i32] }>, <{ [1 x i32], [3 x i32] }> addrspace(2)* @sparse, i32 0, i32 0, i32 0)
  %n = call i32 (i8 addrspace(2)*, ...) @printf(i8 addrspace(2)* getelementptr ([6 x i8], [6 x i8] addrspace(2)* @.str, i32 0, i32 0), i32 1)
  ret void
}
declare i32 @printf(i8 addrspace(2)*, ...)
define void @___dumpStringID(i32) {
  ret void
}
define i32 @___dumpBytes_v1b32(i32) {
  ret i32 4
}

!zor.opencl.memory_bound_kernels = !{!0}
!zor.opencl.waves_per_simd_hint = !{!1, !2}
!0 = !{void (%struct._image2d_t addrspace(1)*, %struct._image2d_t addrspace(1)*, i32)* @__OpenCL_images_kernel}
!1 = !{null, i32 7}
!2 = !{void (%struct._image2d_t addrspace(1)*, %struct._image2d_t addrspace(1)*, i32)* @__OpenCL_images_kernel, i32 3}

; A list of arrays that isn't one, and rows of other shapes.
@.str = internal addrspace(2) constant [6 x i8] c"x=%d\0A\00"
@sgv.1 = internal constant [19 x i8] c"RWG16,16,1HWG8,8,4\00"
@lvgv = internal constant i32 7
@llvm.image.annotations.__OpenCL_images_kernel = global [2 x { i8*, i32 }] [{ i8*, i32 } { i8* null, i32 1 }, { i8*, i32 } { i8* null, i32 2 }]
@llvm.global.annotations = appending global [3 x { i8*, i8*, i8*, i8* }] [
  { i8*, i8*, i8*, i8* } { i8* bitcast (void (%struct._image2d_t addrspace(1)*, %struct._image2d_t addrspace(1)*, i32)* @__OpenCL_images_kernel to i8*), i8* getelementptr ([19 x i8], [19 x i8]* @sgv.1, i32 0, i32 0), i8* null, i8* bitcast (i32* @lvgv to i8*) },
  { i8*, i8*, i8*, i8* } zeroinitializer, { i8*, i8*, i8*, i8* } undef], section "llvm.metadata"
