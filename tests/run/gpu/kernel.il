mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_foo_kernel
dcl_max_thread_per_group 64
dcl_indexed_temp_array x0[10]
mov x0[6], cb0[8].x
mov x0[0], l0.0000
mov x0[9], l0.0000
mov r0.__z_, vThreadGrpIdFlat0.x
mov r1022.xyz0, vTidInGrp0.xyz
mov r1023.xyz0, vThreadGrpId0.xyz
dcl_literal l9, 64, 1, 1, 0xFFFFFFFF
umin r1023.xyz0, r1023.xyzz, l9.w
umin r1021.xyz0, cb0[1].xyzz, l1.x
imad r1021.xyz0, r1023.xyzz, r1021.xyzz, r1022.xyzz
umin r1024.xyz0, cb0[6].xyzz, l9.w
iadd r1021.xyz0, r1021.xyz0, r1024.xyz0
umin r1024.xyz0, cb0[7].xyzz, l9.w
iadd r1023.xyz0, r1023.xyz0, r1024.xyz0
mov r1023.___w, r0.z
ishl r1023.___w, r1023.w, l0.z
mov r1.x___, l0.0000
mov x0[7], r1
udiv r1024.xyz_, r1021.xyzz, cb0[10].xyzz
imad r1025.xyz0, r1023.xyzz, cb0[10].xyzz, r1022.xyzz
mov x0[1], r1021
mov x0[2], r1023
dcl_cb cb1[2]
call 1025 ; __OpenCL_foo_stub
ret
endfunc ; __OpenCL_foo_kernel
;ARGSTART:__OpenCL_foo_kernel
;version:2:1:88
;device:deverel
;uniqueid:1024
;memory:uavprivate:0
;memory:hwlocal:0
;memory:hwregion:0
;pointer:a:i32:1:1:0:uav:11:4:RW:0:0
;value:n:i32:1:1:16
;function:1:1025
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;ARGEND:__OpenCL_foo_kernel
mdef(1026)_out(0)_in(1)_outline ; foo
mov r1, in0
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l11, 2, 2, 2, 2
; A module as the library prints it, with a[i] = (a[i] + n) * table[i].
; RUN: %run -t gpus -g 4 -l 2 %s i32[]:1,2,3,4 i32:10 | FileCheck %s
; CHECK: i32[]:11,24,39,56
mov r3, x0[1]
ishl r4.x___, r3.x, l11.x
iadd r5.x___, r4.x, cb1[0].x
uav_raw_load_id(11) r6.x___, r5.x
iadd r6.x___, r6.x, cb1[1].x
mov r7, x0[6]
iadd r7.x___, r7.x, r4.x
uav_raw_load_id(11) r8.x___, r7.x
imul r6.x___, r6.x, r8.x
uav_raw_store_id(11) mem0.x___, r5.x, r6.x
ret
mend ; foo
;ARGSTART:foo
;uniqueid:1026
;ARGEND:foo
;DEBUGSTART
;DEBUGEND
func 1025 ; __OpenCL_foo_stub
mcall(1026) (), (r1) ; foo
ret
ret
endfunc ; __OpenCL_foo_stub
;ARGSTART:__OpenCL_foo_stub
;uniqueid:1025
;function:1:1026
;ARGEND:__OpenCL_foo_stub
;DEBUGSTART
;DEBUGEND
;#DATASTART:16
;#i32:0:4:1:2:3:4
;#DATAEND

end
