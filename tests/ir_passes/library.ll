; What comes in from the library: what the program reaches, and nothing else.
; RUN: split-file %s %t && cd %t && %opt -l -L library.ll wide.ll \
; RUN:   | FileCheck %s --check-prefix WIDE --implicit-check-not=define
; RUN: split-file %s %t && cd %t && %opt -l -L library.ll reached.ll \
; RUN:   | FileCheck %s --check-prefix REACHED --implicit-check-not=define
; RUN: split-file %s %t && cd %t && %opt -l -L library.ll nothing.ll > with && %opt -l nothing.ll > without \
; RUN:   && diff with without
; RUN: split-file %s %t && cd %t && for t in host Deverel; do %opt -t $t -l -L library.ll printf.ll; done \
; RUN:   | FileCheck %s --check-prefix PRINTF --implicit-check-not=___dumpBytes_v1b8
; RUN: split-file %s %t && cd %t && for f in wrong wrong_vector; do \
; RUN:   { %opt -l -L library.ll $f.ll 2>&1 || true; } | FileCheck %s --check-prefix WRONG || exit 1; done
;
; Names of OpenCL C are free in plain C, unless it helps a kernel.
; RUN: split-file %s %t && cd %t && { %opt -l plain.ll; %opt -l helped.ll plain.ll; } | FileCheck %s --check-prefix PLAIN
; PLAIN: declare i32 @get_work_dim()
; PLAIN: define internal i32 @get_work_dim()

;--- plain.ll
declare i32 @get_work_dim() "not-opencl"
define i32 @helper() {
  %x = call i32 @get_work_dim()
  ret i32 %x
}

;--- helped.ll
define void @__OpenCL_k_kernel(i32* %p) {
  %x = call i32 @helper()
  store i32 %x, i32* %p
  ret void
}
declare i32 @helper()

;--- library.ll
@table = internal constant [2 x float (float)*] [float (float)* @in_table, float (float)* null]
@unused_table = constant [1 x float (float)*] [float (float)* @unused]
define float @__sin_f32(float %x) {
  ret float %x
}
define float @__fract_pf32(float %x, float* %whole) {
  store float %x, float* %whole
  ret float 0.0
}
define float @first(float %x) {
  %p = getelementptr [2 x float (float)*], [2 x float (float)*]* @table, i32 0, i32 0
  %f = load float (float)*, float (float)** %p
  %y = call float %f(float %x)
  ret float %y
}
define float @in_table(float %x) {
  call void @takes(float (float)* @__sin_f32)
  ret float %x
}
define void @takes(float (float)* %f) {
  ret void
}
define float @unused(float %x) {
  ret float %x
}
define void @___initDumpBuf() {
  ret void
}
define void @___dumpBytes_v1b8() {
  ret void
}
define void @___dumpBytes_v1b16() {
  ret void
}
define void @___dumpBytes_v1b32() {
  ret void
}
define void @___dumpBytes_v1b64() {
  ret void
}
define void @___dumpBytes_v1b128() {
  ret void
}
define void @___dumpBytes_v1b256() {
  ret void
}
define void @___dumpBytes_v1b512() {
  ret void
}
define void @___dumpBytes_v1b1024() {
  ret void
}
define void @___dumpBytes_v1bs() {
  ret void
}
define void @___dumpStringID() {
  ret void
}

;--- wide.ll
; The library has the scalar functions alone.
; WIDE-DAG: define void @k
; WIDE-DAG: define {{.*}}<16 x float> @__sin_16f32(
; WIDE-DAG: define {{.*}}<8 x float> @__sin_8f32(
; WIDE-DAG: define {{.*}}<4 x float> @__sin_4f32(
; WIDE-DAG: define {{.*}}<2 x float> @__sin_2f32(
; WIDE-DAG: define internal float @__sin_f32(
; WIDE-DAG: define {{.*}}<8 x float> @__fract_g8f32(
; WIDE-DAG: define {{.*}}<4 x float> @__fract_p4f32(
; WIDE-DAG: define {{.*}}<2 x float> @__fract_p2f32(
; WIDE-DAG: define internal float @__fract_pf32(
declare <16 x float> @__sin_16f32(<16 x float>)
declare <8 x float> @__fract_g8f32(<8 x float>, <8 x float> addrspace(1)*)
define void @k(<16 x float>* %p, <8 x float>* %q, <8 x float> addrspace(1)* %whole) {
  %x = load <16 x float>, <16 x float>* %p
  %y = call <16 x float> @__sin_16f32(<16 x float> %x)
  store <16 x float> %y, <16 x float>* %p
  %a = load <8 x float>, <8 x float>* %q
  %b = call <8 x float> @__fract_g8f32(<8 x float> %a, <8 x float> addrspace(1)* %whole)
  store <8 x float> %b, <8 x float>* %q
  ret void
}

;--- reached.ll
; Through calls, pointers and initialisers.
; REACHED-DAG: define void @k
; REACHED-DAG: define internal float @first
; REACHED-DAG: define internal float @in_table
; REACHED-DAG: define internal void @takes
; REACHED-DAG: define internal float @__sin_f32
declare float @first(float)
define void @k(float* %p) {
  %x = call float @first(float 1.0)
  store float %x, float* %p
  ret void
}

;--- nothing.ll
define void @k(i32* %p) {
  store i32 1, i32* %p
  ret void
}

;--- printf.ll
; GPUs write what they print into a buffer; the host has a printf of its own.
; PRINTF: target triple = "{{x86|i686}}
; PRINTF: target triple = "zoril
; PRINTF: define void @___initDumpBuf
; PRINTF: define void @___dumpBytes_v1b8(
; PRINTF: define void @___dumpBytes_v1b16
; PRINTF: define void @___dumpBytes_v1b32
; PRINTF: define void @___dumpBytes_v1b64
; PRINTF: define void @___dumpBytes_v1b128
; PRINTF: define void @___dumpBytes_v1b256
; PRINTF: define void @___dumpBytes_v1b512
; PRINTF: define void @___dumpBytes_v1b1024
; PRINTF: define void @___dumpBytes_v1bs
; PRINTF: define void @___dumpStringID
declare i32 @printf(i8 addrspace(2)*, ...)
define void @k() {
  ret void
}

;--- wrong.ll
; WRONG: Error: __sin_f32 is declared as float (float, float), but is float (float).
declare float @__sin_f32(float, float)
define float @f(float %x) {
  %y = call float @__sin_f32(float %x, float %x)
  ret float %y
}

;--- wrong_vector.ll
declare <2 x float> @__sin_2f32(<2 x float>, <2 x float>)
define <2 x float> @f(<2 x float> %x) {
  %y = call <2 x float> @__sin_2f32(<2 x float> %x, <2 x float> %x)
  ret <2 x float> %y
}
