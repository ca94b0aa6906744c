; Integers that have odd widths, as other compilers make them: vectors of them in variables, with lanes that are chosen at
; run time, and shifts and products of more bits than a register has, also where code is to be small.
; RUN: grep -v ^target %s > any.ll; for O in 0 2; do %run -o -O$O any.ll u32[]:2,9,0,0,0,0,0; done | FileCheck %s
; RUN: %run -w -t gpus %s u32[]:2,9,0,0,0,0,0 | FileCheck %s
; CHECK: u32[]:2,9,1,77,34,306,18
target datalayout = "e-p:64:64:64-i64:64:64-v16:16:16-v24:32:32-v32:32:32-v48:64:64-v64:64:64-v96:128:128-v128:128:128-v192:256:256-v256:256:256-v512:512:512-v1024:1024:1024"
target triple = "spir64-unknown-unknown"

@flags = internal addrspace(2) constant [3 x <8 x i1>] [<8 x i1> zeroinitializer,
  <8 x i1> <i1 1, i1 0, i1 0, i1 0, i1 0, i1 0, i1 0, i1 0>, <8 x i1> <i1 0, i1 1, i1 1, i1 0, i1 0, i1 0, i1 0, i1 0>]
@rows = internal addrspace(2) constant [2 x { i8, <3 x i33> }] [{ i8, <3 x i33> } zeroinitializer,
  { i8, <3 x i33> } { i8 1, <3 x i33> <i33 5, i33 6, i33 77> }]

define spir_kernel void @k([7 x i32] addrspace(1)* %o) minsize {
  %words = load [7 x i32], [7 x i32] addrspace(1)* %o
  %two = extractvalue [7 x i32] %words, 0
  %nine = extractvalue [7 x i32] %words, 1

  %flags = getelementptr [3 x <8 x i1>], [3 x <8 x i1>] addrspace(2)* @flags, i32 0, i32 %two
  %all = load <8 x i1>, <8 x i1> addrspace(2)* %flags
  %flag = extractelement <8 x i1> %all, i32 %two
  %r0 = zext i1 %flag to i32
  %row = getelementptr [2 x { i8, <3 x i33> }], [2 x { i8, <3 x i33> }] addrspace(2)* @rows, i32 0, i32 1, i32 1
  %lanes = load <3 x i33>, <3 x i33> addrspace(2)* %row
  %lane = extractelement <3 x i33> %lanes, i32 %two
  %r1 = trunc i33 %lane to i32

  %narrow = trunc i32 %nine to i7
  %right = call i7 @llvm.fshr.i7(i7 %narrow, i7 %narrow, i7 %narrow)
  %r2 = zext i7 %right to i32

  %wide = zext i32 %nine to i65
  %more = mul i65 %wide, 15
  %left = call i65 @llvm.fshl.i65(i65 %wide, i65 0, i65 %more)
  %wide.two = zext i32 %two to i65
  %both = call { i65, i1 } @llvm.smul.with.overflow.i65(i65 %wide, i65 %wide.two)
  %product = extractvalue { i65, i1 } %both, 0
  %overflow = extractvalue { i65, i1 } %both, 1
  %carry = zext i1 %overflow to i65
  %sum = add i65 %left, %product
  %sum.carry = add i65 %sum, %carry
  %r3 = trunc i65 %sum.carry to i32

  %high = shl i65 %wide, 40
  %count = mul i65 %wide.two, 19
  %shifted = ashr i65 %high, %count
  %less = lshr i65 %shifted, 1
  %r4 = trunc i65 %less to i32

  %o2 = insertvalue [7 x i32] %words, i32 %r0, 2
  %o3 = insertvalue [7 x i32] %o2, i32 %r1, 3
  %o4 = insertvalue [7 x i32] %o3, i32 %r2, 4
  %o5 = insertvalue [7 x i32] %o4, i32 %r3, 5
  %o6 = insertvalue [7 x i32] %o5, i32 %r4, 6
  store [7 x i32] %o6, [7 x i32] addrspace(1)* %o
  ret void
}
declare i7 @llvm.fshr.i7(i7, i7, i7)
declare i65 @llvm.fshl.i65(i65, i65, i65)
declare { i65, i1 } @llvm.smul.with.overflow.i65(i65, i65)

!opencl.kernels = !{!0}
!0 = !{void ([7 x i32] addrspace(1)*)* @k, !1, !2, !3, !4, !5}
!1 = !{!"kernel_arg_addr_space", i32 1}
!2 = !{!"kernel_arg_access_qual", !"none"}
!3 = !{!"kernel_arg_type", !"int*"}
!4 = !{!"kernel_arg_base_type", !"int*"}
!5 = !{!"kernel_arg_type_qual", !""}
