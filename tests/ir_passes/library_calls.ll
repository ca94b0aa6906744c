; What calls of built-in functions become before the library is linked in, and which options that takes.
; RUN: MALLOC_PERTURB_=85 %opt -l %s | FileCheck %s --check-prefixes ALL,EXACT
; RUN: %opt -l -o -cl-finite-math-only %s | FileCheck %s --check-prefixes ALL,EXACT
; RUN: %opt -l -o -cl-unsafe-math-optimizations %s | FileCheck %s --check-prefixes ALL,UNSAFE
; RUN: %opt -l -o -fuse-native=sin,tan %s | FileCheck %s --check-prefixes ALL,EXACT,NATIVE
declare float @__sin_f32(float)
declare float @__cos_f32(float)
declare float @__half_cos_f32(float)
declare <2 x float> @__exp2_2f32(<2 x float>)
declare float @__pow_f32(float, float)
declare float @__powr_f32(float, float)
declare <2 x float> @__pown_2f32(<2 x float>, <2 x i32>)
declare float @__rootn_f32(float, i32)
declare float @__fma_f32(float, float, float)
declare double @__asinh_f64(double)
declare float @__log_f32(float)

; A variable is read twice, as in code that nobody optimised yet.
; ALL-LABEL: define float @sine_then_cosine
; ALL: %[[SLOT:__sincos.*]] = alloca float
; ALL: %[[SIN:.*]] = call float @__sincos_pf32(float %x, float* %[[SLOT]])
; ALL: %[[COS:.*]] = load float, float* %[[SLOT]]
; ALL: fsub float %[[SIN]], %[[COS]]
define float @sine_then_cosine(float %x) {
  %v = alloca float
  store float %x, float* %v
  %a = load float, float* %v
  %s = call float @__sin_f32(float %a)
  %b = load float, float* %v
  %c = call float @__cos_f32(float %b)
  %d = fsub float %s, %c
  ret float %d
}

; ALL-LABEL: define float @cosine_then_sine
; ALL: %[[SIN:.*]] = call float @__sincos_pf32
; ALL: %[[COS:.*]] = load float
; ALL: fsub float %[[SIN]], %[[COS]]
define float @cosine_then_sine(float %x) {
  %a = fadd float %x, 1.0
  %c = call float @__cos_f32(float %a)
  %s = call float @__sin_f32(float %a)
  %d = fsub float %s, %c
  ret float %d
}

; ALL-LABEL: define float @sine_opens_its_block
; NATIVE: call float @__native_sin_f32
; ALL: call float @__cos_f32
define float @sine_opens_its_block(float %x) {
  %s = call float @__sin_f32(float %x)
  %c = call float @__cos_f32(float %x)
  %d = fsub float %s, %c
  ret float %d
}

; In code that nothing reaches, the variable may be read behind the call.
; ALL-LABEL: define float @never_reached
define float @never_reached(float %x) {
  %v = alloca float
  ret float %x
dead:
  store float %x, float* %v
  %s = call float @__sin_f32(float %a)
  %a = load float, float* %v
  br label %dead
}

; ALL-LABEL: define float @exact
; ALL-NEXT: fadd float %x, 1.000000e+00
; ALL-NEXT: ret float
define float @exact(float %x) {
  %a = call float @__half_cos_f32(float 0.0)
  %b = fadd float %x, %a
  ret float %b
}
; ALL-LABEL: define <2 x float> @exact_vector
; ALL-NEXT: ret <2 x float> <float 1.000000e+00, float 2.000000e+00>
define <2 x float> @exact_vector() {
  %a = call <2 x float> @__exp2_2f32(<2 x float> <float 0.0, float 1.0>)
  ret <2 x float> %a
}

; ALL-LABEL: define float @cube
; EXACT: call float @__pow_f32(float %x, float 3.000000e+00)
; UNSAFE-NEXT: %[[SQUARE:.*]] = fmul float %x, %x
; UNSAFE-NEXT: fmul float %x, %[[SQUARE]]
; UNSAFE-NEXT: ret
define float @cube(float %x) {
  %y = call float @__pow_f32(float %x, float 3.0)
  ret float %y
}
; ALL-LABEL: define <2 x float> @square
; ALL-NEXT: fmul <2 x float> %x, %x
define <2 x float> @square(<2 x float> %x) {
  %y = call <2 x float> @__pown_2f32(<2 x float> %x, <2 x i32> <i32 2, i32 2>)
  ret <2 x float> %y
}
; The root of minus infinity is no number, but its power is infinite; that of -0 is -0, its power 0.
; ALL-LABEL: define float @root
; EXACT: call float @__pow_f32
; UNSAFE: call float @__native_sqrt_f32
define float @root(float %x) {
  %y = call float @__pow_f32(float %x, float 0.5)
  ret float %y
}
; What a rewrite calls is rewritten, too.
; ALL-LABEL: define float @no_sign
; EXACT: call float @__powr_f32
; UNSAFE-NEXT: %[[LOG:.*]] = call float @__native_log2_f32(float %x)
; UNSAFE-NEXT: %[[PRODUCT:.*]] = fmul float %y, %[[LOG]]
; UNSAFE-NEXT: call float @__native_exp2_f32(float %[[PRODUCT]])
; UNSAFE-NEXT: ret float
define float @no_sign(float %x, float %y) {
  %r = call float @__powr_f32(float %x, float %y)
  ret float %r
}
; ALL-LABEL: define float @power_of_eight
; EXACT: call float @__pow_f32
; UNSAFE-NEXT: %[[PRODUCT:.*]] = fmul float %y, 3.000000e+00
; UNSAFE-NEXT: call float @__native_exp2_f32(float %[[PRODUCT]])
; UNSAFE-NEXT: ret float
define float @power_of_eight(float %y) {
  %r = call float @__pow_f32(float 8.0, float %y)
  ret float %r
}
; ALL-LABEL: define float @power_of_minus_eight
; ALL: call float @__pow_f32
define float @power_of_minus_eight(float %y) {
  %r = call float @__pow_f32(float -8.0, float %y)
  ret float %r
}
; ALL-LABEL: define float @cube_root
; ALL: call float @__cbrt_f32
define float @cube_root(float %x) {
  %y = call float @__rootn_f32(float %x, i32 3)
  ret float %y
}
; ALL-LABEL: define float @nothing_times_infinity
; EXACT: call float @__fma_f32
; UNSAFE-NEXT: ret float %z
define float @nothing_times_infinity(float %x, float %z) {
  %y = call float @__fma_f32(float 0.0, float %x, float %z)
  ret float %y
}

; Formulas would lose all digits: ln(x + sqrt(x * x + 1)) of -1e10 is ln(0), and -8 has no power of 1/3.
; ALL-LABEL: define double @constants
; UNSAFE-NEXT: store float -2.000000e+00
; UNSAFE-NEXT: ret double 0xC037B810
define double @constants(float* %p) {
  %r = call float @__rootn_f32(float -8.0, i32 3)
  store float %r, float* %p
  %y = call double @__asinh_f64(double -1.0e10)
  ret double %y
}
