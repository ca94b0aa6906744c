; By which name modules of one program know a function. Where only overloads have mangled names, these stay. Our own
; compiler mangles all names: there a function has its plain one, as from source. printf always has. Kernels have that of
; kernels, and samplers that other modules get are numbered as theirs. Built-in functions can be declared wrongly.
; What a program calls as the library calls its functions gives way.
; RUN: %opt -t Deverel -l %s | FileCheck --check-prefix OVERLOADS %s
; RUN: sed 's/^;!/!/' %s > %t.ll && %opt -t Deverel -l %t.ll | FileCheck --check-prefix OWN %s
target triple = "spir-unknown-unknown"
; OVERLOADS: define float @_Z4halff(
; OVERLOADS: call float @own.__floor_f32(float %y, i32 1)
; OVERLOADS: call float @__floor_f32(float
; OVERLOADS: call void @__OpenCL_other_kernel(float
; OVERLOADS: call void @_Z4show11ocl_sampler(i32 6)
; OVERLOADS: declare float @_Z5twicef(
; OVERLOADS: declare %struct._event_t* @__async_work_group_copy_i32(i32)
; OVERLOADS: declare i32 @printf(
; OWN: define float @half(
; OWN: call void @show(i32 6)
; OWN: declare float @twice(
; OWN: declare i32 @printf(
define spir_func float @_Z4halff(float %x) {
  %y = call spir_func float @_Z5twicef(float %x)
  %o = call spir_func float @__floor_f32(float %y, i32 1)
  %f = call spir_func float @_Z5floorf(float %o)
  %z = fdiv float %f, 4.0
  %n = call spir_func i32 (i8 addrspace(2)*, ...) @_Z6printfPU3AS2cz(i8 addrspace(2)* null)
  call spir_kernel void @other(float %z)
  call spir_func void @_Z4show11ocl_sampler(i32 4)
  %e = call spir_func %opencl.event_t* @_Z21async_work_group_copyi(i32 1)
  ret float %z
}
declare spir_func float @_Z5twicef(float)
declare spir_func float @_Z5floorf(float)
define spir_func float @__floor_f32(float %x, i32 %n) noinline {
  ret float %x
}
declare spir_kernel void @other(float)
declare spir_func void @_Z4show11ocl_sampler(i32)
%opencl.event_t = type opaque
declare spir_func %opencl.event_t* @_Z21async_work_group_copyi(i32)
declare spir_func i32 @_Z6printfPU3AS2cz(i8 addrspace(2)*, ...)
;!spir.version = !{!0}
;!0 = !{i32 1, i32 0}
