; Passes over names that compiles don't run: into SPIR's names, and out of address spaces.
; RUN: %opt -p tavtoia64translator %s | FileCheck --check-prefix NAMES %s
; RUN: %opt -p zor-opencl-x86-adapter %s | FileCheck --check-prefix ADAPTER %s
declare i32 @__zor_sadw_u32(i32, i32, i32)
declare <4 x i32> @__zor_sadw_4u32(<4 x i32>, <4 x i32>, <4 x i32>)
declare <3 x i32> @__zor_bfe_3i32(<3 x i32>, <3 x i32>, <3 x i32>)
declare <2 x i64> @__zor_mqsad_2u64(<2 x i64>, <2 x i32>, <2 x i64>)
declare i32 @get_work_dim()
declare i32 @get_image_depth(i8*)
declare i32 @own(i32)
; NAMES-DAG: @_Z8zor_sadwjjj(
; NAMES-DAG: @_Z8zor_sadwDv4_jS_S_(
; NAMES-DAG: @_Z7zor_bfeDv3_iDv3_jS0_(
; NAMES-DAG: @_Z9zor_mqsadDv2_mDv2_jS_(
; NAMES-DAG: @_Z12get_work_dimv(
; NAMES-DAG: @_Z15get_image_depth11ocl_image3d(
; NAMES-DAG: @own(

declare <4 x float> @_Z6vload4mPU3AS1f(i64, float addrspace(1)*)
define <4 x float> @loads(float addrspace(1)* %p) {
  %v = call <4 x float> @_Z6vload4mPU3AS1f(i64 0, float addrspace(1)* %p)
  ret <4 x float> %v
}
; ADAPTER-LABEL: define <4 x float> @_Z6vload4mPU3AS1f(
; ADAPTER-NEXT: entry:
; ADAPTER-NEXT: %bitcast = addrspacecast float addrspace(1)* %1 to float*
; ADAPTER-NEXT: call <4 x float> @_Z6vload4mPf(i64 %0, float* %bitcast)
