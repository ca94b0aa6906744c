; Which functions of a GPU program stay functions, and what happens to the rest.
; RUN: %opt -t Deverel %s | FileCheck %s --check-prefix SMALL
; RUN: %opt -t Deverel -o '-ilkth=10 -ilcth=20 -ilsth=5' %s | FileCheck %s --check-prefix COSTLY
; RUN: %opt -t Deverel -o -Wb,-noinline-funcs=small:absent %s | FileCheck %s --check-prefix NAMED
; RUN: %opt -t Deverel -o -O0 %s | FileCheck %s --check-prefix DEBUG

; All is inlined but what the source wants to keep.
; SMALL: define internal {{.*}}@marked(
; SMALL: define void @__OpenCL_a_kernel
; SMALL-NOT: define internal

; Three copies of the large function would cost most.
; COSTLY-NOT: @small(
; COSTLY: define internal {{.*}}@large(
; COSTLY-NOT: @small(

; NAMED: define internal {{.*}}@small(

; A constant that a variable gets is an instruction, so that debuggers can stop there. Library functions ask for
; constants.
; DEBUG: define void @__OpenCL_a_kernel
; DEBUG: %dbgmove = add i32 5, 0
; DEBUG: %{{.*}} = fadd float -0.000000e+00, -0.000000e+00
; DEBUG-NOT: __zoril_is_constant
; DEBUG: store i32 1, i32 addrspace(1)* %p
; DEBUG: store i32 0, i32 addrspace(1)* %p
; DEBUG: call <4 x float> @__zoril_image2d_read_norm(i32 1, i32 20)
declare i32 @__zoril_is_constant_i32(i32)
declare <4 x float> @__zoril_image2d_read_norm(i32, i32)
@sampler = internal constant i32 20

define i32 @small(i32 %x) {
  %y = udiv i32 %x, 3
  ret i32 %y
}
define i32 @marked(i32 %x) noinline {
  %y = udiv i32 %x, 5
  ret i32 %y
}
define i32 @large(i32 %x) {
  %a = call i32 @small(i32 %x)
  %b = udiv i32 77, %a
  %c = xor i32 %b, %x
  %d = udiv i32 99, %c
  %e = xor i32 %d, %x
  %f = udiv i32 100, %e
  %g = xor i32 %f, %x
  %h = udiv i32 101, %g
  %i = xor i32 %h, %x
  ret i32 %i
}
define void @__OpenCL_a_kernel(i32 addrspace(1)* %p) {
  %variable = alloca i32
  store i32 5, i32* %variable
  %five = load i32, i32* %variable
  %real = alloca float
  store float -0.0, float* %real
  %x = load volatile i32, i32 addrspace(1)* %p
  %a = call i32 @large(i32 %x)
  %b = call i32 @large(i32 %a)
  %c = call i32 @large(i32 %b)
  %d = call i32 @marked(i32 %c)
  %e = add i32 %d, %five
  store volatile i32 %e, i32 addrspace(1)* %p
  %yes = call i32 @__zoril_is_constant_i32(i32 3)
  store i32 %yes, i32 addrspace(1)* %p
  %no = call i32 @__zoril_is_constant_i32(i32 %x)
  store i32 %no, i32 addrspace(1)* %p
  %s = load i32, i32* @sampler
  %v = call <4 x float> @__zoril_image2d_read_norm(i32 1, i32 %s)
  ret void
}
