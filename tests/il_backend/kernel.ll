; What stands around a kernel's code: the wrapper that starts it, and metadata.
; RUN: %il -c deverel -O 1 %s | FileCheck --match-full-lines %s
target triple = "zoril-pc-unknown-zoropencl"

; CHECK: func 1024 ; __OpenCL_foo_kernel
; CHECK-NEXT: dcl_max_thread_per_group 64
; CHECK-NEXT: dcl_wavesize 64
; CHECK-NEXT: dcl_indexed_temp_array x0[10]
; CHECK-NEXT: mov x0[6], cb0[8].x
; CHECK-NEXT: mov x0[0], l0.0000
; CHECK-NEXT: mov x0[9], l0.0000
; CHECK-NEXT: mov r0.__z_, vThreadGrpIdFlat0.x
; CHECK-NEXT: mov r1022.xyz0, vTidInGrp0.xyz
; CHECK-NEXT: mov r1023.xyz0, vThreadGrpId0.xyz
; CHECK-NEXT: dcl_literal l9, 64, 1, 1, 0xFFFFFFFF
; CHECK-NEXT: umin r1023.xyz0, r1023.xyzz, l9.w
; CHECK-NEXT: umin r1021.xyz0, cb0[1].xyzz, l1.x
; CHECK-NEXT: imad r1021.xyz0, r1023.xyzz, r1021.xyzz, r1022.xyzz
; CHECK-NEXT: umin r1024.xyz0, cb0[6].xyzz, l9.w
; CHECK-NEXT: iadd r1021.xyz0, r1021.xyz0, r1024.xyz0
; CHECK-NEXT: umin r1024.xyz0, cb0[7].xyzz, l9.w
; CHECK-NEXT: iadd r1023.xyz0, r1023.xyz0, r1024.xyz0
; CHECK-NEXT: mov r1023.___w, r0.z
; CHECK-NEXT: ishl r1023.___w, r1023.w, l0.z
; CHECK-NEXT: mov r1.x___, l0.0000
; CHECK-NEXT: mov x0[7], r1
; CHECK-NEXT: udiv r1024.xyz_, r1021.xyzz, cb0[10].xyzz
; CHECK-NEXT: imad r1025.xyz0, r1023.xyzz, cb0[10].xyzz, r1022.xyzz
; CHECK-NEXT: mov x0[1], r1021
; CHECK-NEXT: mov x0[2], r1023
; CHECK-NEXT: dcl_cb cb1[2]
; CHECK-NEXT: call 1025 ; __OpenCL_foo_stub
; CHECK-NEXT: ret
; CHECK-NEXT: endfunc ; __OpenCL_foo_kernel
; CHECK-NEXT: ;ARGSTART:__OpenCL_foo_kernel
; CHECK-NEXT: ;version:2:1:88
; CHECK-NEXT: ;device:deverel
; CHECK-NEXT: ;uniqueid:1024
; CHECK-NEXT: ;memory:uavprivate:0
; CHECK-NEXT: ;memory:hwlocal:0
; CHECK-NEXT: ;memory:hwregion:0
; CHECK-NEXT: ;pointer:a:i32:1:1:0:uav:11:4:RW:0:0
; CHECK-NEXT: ;value:n:i32:1:1:16
; CHECK-NEXT: ;function:1:1025
; CHECK-NEXT: ;uavid:11
; CHECK-NEXT: ;printfid:9
; CHECK-NEXT: ;cbid:10
; CHECK-NEXT: ;privateid:8
; CHECK-NEXT: ;ARGEND:__OpenCL_foo_kernel
; CHECK-NEXT: mdef(1026)_out(0)_in(1)_outline ; foo
; CHECK-NEXT: dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
; CHECK: mend ; foo
; CHECK-NEXT: ;ARGSTART:foo
; CHECK-NEXT: ;uniqueid:1026
; CHECK-NEXT: ;ARGEND:foo
define void @__OpenCL_foo_kernel(i32 addrspace(1)* %a, i32 %n) {
  store i32 %n, i32 addrspace(1)* %a
  ret void
}

@sgv = internal constant [1 x i8] zeroinitializer
@llvm.global.annotations = appending global [1 x { i8*, i8* }] [{ i8*, i8* } { i8* bitcast (void (i32 addrspace(1)*, i32)* @__OpenCL_foo_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) }], section "llvm.metadata"
