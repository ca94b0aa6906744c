mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 64 -l 64 f32[64]:1 f32[64]:1 f32:2
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_saxpy_kernel
dcl_max_thread_per_group 256
dcl_wavesize 64
dcl_indexed_temp_array x0[10]
mov x0[6], cb0[8].x
mov x0[0], l0.0000
mov x0[9], l0.0000
mov r0.__z_, vThreadGrpIdFlat0.x
mov r1022.xyz0, vTidInGrp0.xyz
mov r1023.xyz0, vThreadGrpId0.xyz
dcl_literal l9, 256, 1, 1, 0xFFFFFFFF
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
dcl_cb cb1[3]
call 1026 ; __OpenCL_saxpy_stub
ret
endfunc ; __OpenCL_saxpy_kernel
;ARGSTART:__OpenCL_saxpy_kernel
;version:3:1:111
;device:deverel
;uniqueid:1024
;memory:uavprivate:0
;memory:hwlocal:0
;memory:hwregion:0
;pointer:y:float:1:1:0:uav:12:4:RW:0:1
;pointer:x:float:1:1:16:uav:13:4:RO:0:1
;constarg:1:x
;value:a:float:1:1:32
;function:1:1026
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:float*
;reflection:1:float*
;reflection:2:float
;ARGEND:__OpenCL_saxpy_kernel
mdef(1027)_out(0)_in(1)_outline ; saxpy
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(13)_stride(4)_length(4)_access(read_only)
dcl_literal l11, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
	mov r37.x___, in0.z
	mov r35.x___, in0.y
	mov r36.x___, in0.x
	mov r33, x0[1].xyz0
	mov r33.x___, r33.x000
	ishl r34.x___, r33.x, l11
	iadd r33.x___, r35.x, r34.x
	uav_raw_load_id(13) r33.x___, r33.x
	mul_ieee r35.x___, r33.x, r37.x
	iadd r34.x___, r36.x, r34.x
	uav_raw_load_id(12) r33.x___, r34.x
	add r33.x___, r35.x, r33.x
	uav_raw_store_id(12) mem0.x___, r34.x, r33.x
	ret
mend ; saxpy
;ARGSTART:saxpy
;uniqueid:1027
;ARGEND:saxpy
;DEBUGSTART

;DEBUGEND
func 1026 ; __OpenCL_saxpy_stub
	mov r33, cb1[0]
	mov r35.x___, r33.x000
	mov r33, cb1[1]
	mov r34.x___, r33.x000
	mov r33, cb1[2]
	mov r33.x___, r33.x000
	mov r1.x___, r35.x
	mov r1._y__, r34.x
	mov r1.__z_, r33.x
	mcall(1027) (), (r1) ; saxpy
	ret
ret
endfunc ; __OpenCL_saxpy_stub
;ARGSTART:__OpenCL_saxpy_stub
;uniqueid:1026
;memory:uavprivate:0
;function:1:1027
;ARGEND:__OpenCL_saxpy_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@.str.3
.global@.str.4
.global@.str.5
.global@.str.6
.global@llvm.readonlypointer.annotations.__OpenCL_saxpy_kernel
.global@llvm.restrictpointer.annotations.__OpenCL_saxpy_kernel
.global@llvm.argtypename.annotations.__OpenCL_saxpy_kernel
.global@llvm.argtypeconst.annotations.__OpenCL_saxpy_kernel
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
;DEBUGEND

end
