; Halves reach a kernel as the 16 bits that they are, in vectors too, wherever they lie in a row.
; RUN: sed 's/spir64/spir/' %s > %t.x86.ll; cp %s %t.x86-64.ll; \
; RUN: values="f32[8]:0 i16:16896 i16x2:15360,16384 i16x3:0,0,17408 i16x8:0,0,0,0,0,0,0,48128 i32:7"; \
; RUN: (%run %t.%host.ll $values; %run -t gpus %t.x86.ll $values; %run -t gpus -w %s $values) | FileCheck %s
; CHECK-COUNT-3: f32[]:3,1,2,4,-1,7,0,0
target triple = "spir64-unknown-unknown"
define spir_kernel void @k(<8 x float> addrspace(1)* %y, half %a, <2 x half> %b, <3 x half> %c, <8 x half> %d, i32 %i) {
  %b0 = extractelement <2 x half> %b, i32 0
  %b1 = extractelement <2 x half> %b, i32 1
  %c2 = extractelement <3 x half> %c, i32 2
  %d7 = extractelement <8 x half> %d, i32 7
  %h0 = insertelement <8 x half> zeroinitializer, half %a, i32 0
  %h1 = insertelement <8 x half> %h0, half %b0, i32 1
  %h2 = insertelement <8 x half> %h1, half %b1, i32 2
  %h3 = insertelement <8 x half> %h2, half %c2, i32 3
  %h4 = insertelement <8 x half> %h3, half %d7, i32 4
  %floats = fpext <8 x half> %h4 to <8 x float>
  %last = sitofp i32 %i to float
  %all = insertelement <8 x float> %floats, float %last, i32 5
  store <8 x float> %all, <8 x float> addrspace(1)* %y, align 4
  ret void
}
