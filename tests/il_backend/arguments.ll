; Where arguments lie, and that they are read there.
; RUN: %il %s | FileCheck %s
; CHECK: ;value:c:i8:1:1:0
; CHECK-NEXT: ;value:d:double:3:1:16
; CHECK-NEXT: ;value:s:struct:20:1:48
; CHECK-NEXT: ;value:v:i8:4:1:80
; CHECK-NEXT: ;value:i:i32:1:1:96
; RUN: for w in "" -w; do %run -t gpus $w %s i8:-5 f64x3:1,2,3 i32x5:10,20,30,40,50 i8x4:-1,2,3,4 i32:77 'f64[10]:0'; done \
; RUN:   | FileCheck --check-prefix READ %s
; READ-COUNT-2: f64[]:-5,1,2,3,10,50,-1,4,77,0
target triple = "zoril-pc-unknown-zoropencl"
%S = type { i32, i32, i32, i32, i32 }
define void @__OpenCL_k_kernel(i8 %c, <3 x double> %d, %S* byval(%S) %s, <4 x i8> %v, i32 %i, double addrspace(1)* %y) {
  %last = getelementptr %S, %S* %s, i32 0, i32 4
  %first = getelementptr %S, %S* %s, i32 0, i32 0
  %s0 = load i32, i32* %first
  %s4 = load i32, i32* %last
  %v0 = extractelement <4 x i8> %v, i32 0
  %v3 = extractelement <4 x i8> %v, i32 3
  %a = sitofp i8 %c to double
  %b = sitofp i32 %s0 to double
  %e = sitofp i32 %s4 to double
  %f = sitofp i8 %v0 to double
  %g = sitofp i8 %v3 to double
  %h = sitofp i32 %i to double
  %y1 = getelementptr double, double addrspace(1)* %y, i32 1
  %y4 = getelementptr double, double addrspace(1)* %y, i32 4
  %y5 = getelementptr double, double addrspace(1)* %y, i32 5
  %y6 = getelementptr double, double addrspace(1)* %y, i32 6
  %y7 = getelementptr double, double addrspace(1)* %y, i32 7
  %y8 = getelementptr double, double addrspace(1)* %y, i32 8
  %lanes = bitcast double addrspace(1)* %y1 to <3 x double> addrspace(1)*
  store double %a, double addrspace(1)* %y
  store <3 x double> %d, <3 x double> addrspace(1)* %lanes, align 8
  store double %b, double addrspace(1)* %y4
  store double %e, double addrspace(1)* %y5
  store double %f, double addrspace(1)* %y6
  store double %g, double addrspace(1)* %y7
  store double %h, double addrspace(1)* %y8
  ret void
}
@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8* }] [{ i8*, i8* } { i8* bitcast (void (i8, <3 x double>, %S*, <4 x i8>, i32, double addrspace(1)*)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) }], section "llvm.metadata"
