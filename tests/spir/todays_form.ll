; SPIR as today's clang writes it: notes hang on the kernel, images of each access have a type, samplers are pointers.
; RUN: %opt -l -t Ilkmar %s | FileCheck %s
target triple = "spir-unknown-unknown"
%opencl.image2d_ro_t = type opaque
%opencl.image2d_wo_t = type opaque
%opencl.sampler_t = type opaque
%opencl.event_t = type opaque

; CHECK-DAG: c"RWG4,1,1VTHfloat4\00"
; CHECK-DAG: @llvm.image.annotations.__OpenCL_k_kernel = {{.*}} i32 1 }>, {{.*}} i32 2 }>]
; CHECK-DAG: @llvm.sampler.annotations.__OpenCL_k_kernel
; CHECK: define {{.*}}@__OpenCL_k_kernel(%struct._image2d_t addrspace(1)* {{.*}}%arg0, %struct._image2d_t addrspace(1)* {{.*}}%arg1, i32 %arg2, i32 %arg3)
define spir_kernel void @k(%opencl.image2d_ro_t addrspace(1)* nocapture %0, %opencl.image2d_wo_t addrspace(1)* %1,
                           %opencl.sampler_t addrspace(2)* nocapture %2, i32 %3) !kernel_arg_addr_space !0
                           !kernel_arg_access_qual !1 !kernel_arg_type !2 !kernel_arg_base_type !2 !kernel_arg_type_qual !3
                           !reqd_work_group_size !4 !vec_type_hint !5 {
  %chosen = alloca %opencl.sampler_t addrspace(2)*
  %events = alloca %opencl.event_t*
  %own = call spir_func %opencl.sampler_t addrspace(2)* @__translate_sampler_initializer(i32 20)
  %is = icmp eq i32 %3, 0
  %s = select i1 %is, %opencl.sampler_t addrspace(2)* %2, %opencl.sampler_t addrspace(2)* %own
; CHECK: select i1 %is, i32 %arg2, i32 {{[0-9]+}}
  store %opencl.sampler_t addrspace(2)* %s, %opencl.sampler_t addrspace(2)** %chosen
  %t = load %opencl.sampler_t addrspace(2)*, %opencl.sampler_t addrspace(2)** %chosen
  %c = call spir_func <4 x float> @_Z11read_imagef14ocl_image2d_ro11ocl_samplerDv2_i(%opencl.image2d_ro_t addrspace(1)* %0, %opencl.sampler_t addrspace(2)* %t, <2 x i32> zeroinitializer)
  call spir_func void @_Z12write_imagef14ocl_image2d_woDv2_iDv4_f(%opencl.image2d_wo_t addrspace(1)* %1, <2 x i32> zeroinitializer, <4 x float> %c)
  %generic = addrspacecast %opencl.event_t** %events to %opencl.event_t* addrspace(4)*
  call spir_func void @_Z17wait_group_eventsiPU3AS49ocl_event(i32 1, %opencl.event_t* addrspace(4)* %generic)
  ret void
}
declare spir_func %opencl.sampler_t addrspace(2)* @__translate_sampler_initializer(i32)
declare spir_func <4 x float> @_Z11read_imagef14ocl_image2d_ro11ocl_samplerDv2_i(%opencl.image2d_ro_t addrspace(1)*, %opencl.sampler_t addrspace(2)*, <2 x i32>)
declare spir_func void @_Z12write_imagef14ocl_image2d_woDv2_iDv4_f(%opencl.image2d_wo_t addrspace(1)*, <2 x i32>, <4 x float>)
declare spir_func void @_Z17wait_group_eventsiPU3AS49ocl_event(i32, %opencl.event_t* addrspace(4)*)
!0 = !{i32 1, i32 1, i32 0, i32 0}
!1 = !{!"read_only", !"write_only", !"none", !"none"}
!2 = !{!"image2d_t", !"image2d_t", !"sampler_t", !"int"}
!3 = !{!"", !"", !"", !""}
!4 = !{i32 4, i32 1, i32 1}
!5 = !{<4 x float> undef, i32 0}
