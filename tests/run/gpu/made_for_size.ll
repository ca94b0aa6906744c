; What clang -Oz makes of: struct { int v[12]; } s = o[0]; s.v[n] = 5; o[1] = s; int a[12] = {0}; a[n] = 6; o[0].v[0] = a[n] + a[0];
; RUN: %run -w -t gpus %s i32[24]:7 i32:4 | FileCheck %s
; CHECK: i32[]:6,7,7,7,7,7,7,7,7,7,7,7,7,7,7,7,5,7,7,7,7,7,7,7
target datalayout = "e-p:64:64:64-i64:64:64-v16:16:16-v24:32:32-v32:32:32-v48:64:64-v64:64:64-v96:128:128-v128:128:128-v192:256:256-v256:256:256-v512:512:512-v1024:1024:1024"
target triple = "spir64-unknown-unknown"

define spir_kernel void @k(i8 addrspace(1)* %o, i32 %n) minsize {
  %s = alloca [12 x i32], align 4
  %bytes = bitcast [12 x i32]* %s to i8*
  call void @llvm.memcpy.p0i8.p1i8.i64(i8* align 4 %bytes, i8 addrspace(1)* align 4 %o, i64 48, i1 false)
  %i = sext i32 %n to i64
  %p = getelementptr [12 x i32], [12 x i32]* %s, i64 0, i64 %i
  store i32 5, i32* %p
  %second = getelementptr i8, i8 addrspace(1)* %o, i64 48
  call void @llvm.memcpy.p1i8.p0i8.i64(i8 addrspace(1)* align 4 %second, i8* align 4 %bytes, i64 48, i1 false)

  %a = alloca [12 x i32], align 4
  %zeros = bitcast [12 x i32]* %a to i8*
  call void @llvm.memset.p0i8.i64(i8* align 4 %zeros, i8 0, i64 48, i1 false)
  %q = getelementptr [12 x i32], [12 x i32]* %a, i64 0, i64 %i
  store i32 6, i32* %q
  %first = getelementptr [12 x i32], [12 x i32]* %a, i64 0, i64 0
  %1 = load i32, i32* %q
  %2 = load i32, i32* %first
  %3 = add i32 %1, %2
  %out = bitcast i8 addrspace(1)* %o to i32 addrspace(1)*
  store i32 %3, i32 addrspace(1)* %out
  ret void
}
declare void @llvm.memset.p0i8.i64(i8*, i8, i64, i1)
declare void @llvm.memcpy.p0i8.p1i8.i64(i8*, i8 addrspace(1)*, i64, i1)
declare void @llvm.memcpy.p1i8.p0i8.i64(i8 addrspace(1)*, i8*, i64, i1)

!opencl.kernels = !{!0}
!0 = !{void (i8 addrspace(1)*, i32)* @k, !1, !2, !3, !4, !5}
!1 = !{!"kernel_arg_addr_space", i32 1, i32 0}
!2 = !{!"kernel_arg_access_qual", !"none", !"none"}
!3 = !{!"kernel_arg_type", !"char*", !"int"}
!4 = !{!"kernel_arg_base_type", !"char*", !"int"}
!5 = !{!"kernel_arg_type_qual", !"", !""}
