mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 64 -l 64 f32[256]:0 f32[256]:1 i32:64
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_bodies_kernel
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
call 1027 ; __OpenCL_bodies_stub
ret
endfunc ; __OpenCL_bodies_kernel
;ARGSTART:__OpenCL_bodies_kernel
;version:3:1:111
;device:deverel
;uniqueid:1024
;memory:uavprivate:0
;memory:hwlocal:0
;memory:hwregion:0
;pointer:out:float:1:1:0:uav:12:16:RW:0:1
;pointer:in:float:1:1:16:uav:13:16:RO:0:1
;constarg:1:in
;value:n:u32:1:1:32
;function:1:1027
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:float4*
;reflection:1:float4*
;reflection:2:uint
;ARGEND:__OpenCL_bodies_kernel
mdef(1028)_out(0)_in(1)_outline ; bodies
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(13)_stride(4)_length(4)_access(read_only)
dcl_literal l12, 0x00000000, 0x00000000, 0x00000000, 0x00000000; f128:i128 00
dcl_literal l11, 0x00000004, 0x00000004, 0x00000004, 0x00000004; f128:i128 1717986918817179869188
dcl_literal l14, 0x00000010, 0x00000010, 0x00000010, 0x00000010; f128:i128 6871947675268719476752
dcl_literal l13, 0x3C23D70A, 0x3C23D70A, 0x3C23D70A, 0x3C23D70A; f128:i128 43335437054191756904333543705419175690
dcl_literal l15, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF; f128:i128 1844674407370955161518446744073709551615
	mov r38.x___, in0.z
	mov r37.x___, in0.y
	mov r49.x___, in0.x
	mov r33, x0[1].xyz0
	mov r48.x___, r33.x000
	ishl r33.x___, r48.x, l11
	iadd r33.x___, r37.x, r33.x
	uav_raw_load_id(13) r47, r33.x
	ieq r33.x___, r38.x, l12
	mov r40.x___, l12
	mov r39.x___, l12
	mov r41.x___, l12
	if_logicalz r33.x
	mov r46.x___, r47.z000
	mov r45.x___, r47.y000
	mov r44.x___, r47.x000
	mov r41.x___, l12
	mov r39.x___, l12
	mov r40.x___, l12
	whileloop
	uav_raw_load_id(13) r35, r37.x
	mov r33.x___, r35.y000
	sub r43.x___, r33.x, r45.x
	mul_ieee r34.x___, r43.x, r43.x
	mov r33.x___, r35.x000
	sub r42.x___, r33.x, r44.x
	mul_ieee r33.x___, r42.x, r42.x
	add r34.x___, r33.x, r34.x
	mov r33.x___, r35.z000
	sub r36.x___, r33.x, r46.x
	mul_ieee r33.x___, r36.x, r36.x
	add r33.x___, r33.x, r34.x
	add r33.x___, r33.x, l13
	rsq_vec r34.x___, r33.x
	mov r33.x___, r35.w000
	mul_ieee r33.x___, r33.x, r34.x
	mul_ieee r33.x___, r34.x, r33.x
	mul_ieee r34.x___, r34.x, r33.x
	mul_ieee r33.x___, r36.x, r34.x
	add r40.x___, r40.x, r33.x
	mul_ieee r33.x___, r43.x, r34.x
	add r39.x___, r39.x, r33.x
	mul_ieee r33.x___, r42.x, r34.x
	add r41.x___, r41.x, r33.x
	iadd r37.x___, r37.x, l14
	iadd r38.x___, r38.x, l15
	ieq r33.x___, r38.x, l12
	break_logicalnz r33.x
	endloop
	endif
	ishl r33.x___, r48.x, l11
	iadd r35.x___, r49.x, r33.x
	mov r33, r41.x
	iadd r33, r33.x0zw, r39.0x00
	iadd r34, r33.xy0w, r40.00x0
	mov r33.x___, r47.w000
	iadd r33, r34.xyz0, r33.000x
	uav_raw_store_id(12) mem0, r35.x, r33
	ret
mend ; bodies
;ARGSTART:bodies
;uniqueid:1028
;ARGEND:bodies
;DEBUGSTART

;DEBUGEND
func 1027 ; __OpenCL_bodies_stub
	mov r33, cb1[0]
	mov r35.x___, r33.x000
	mov r33, cb1[1]
	mov r34.x___, r33.x000
	mov r33, cb1[2]
	mov r33.x___, r33.x000
	mov r1.x___, r35.x
	mov r1._y__, r34.x
	mov r1.__z_, r33.x
	mcall(1028) (), (r1) ; bodies
	ret
ret
endfunc ; __OpenCL_bodies_stub
;ARGSTART:__OpenCL_bodies_stub
;uniqueid:1027
;memory:uavprivate:0
;function:1:1028
;ARGEND:__OpenCL_bodies_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@.str.3
.global@.str.4
.global@.str.5
.global@.str.6
.global@llvm.readonlypointer.annotations.__OpenCL_bodies_kernel
.global@llvm.restrictpointer.annotations.__OpenCL_bodies_kernel
.global@llvm.argtypename.annotations.__OpenCL_bodies_kernel
.global@llvm.argtypeconst.annotations.__OpenCL_bodies_kernel
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
;DEBUGEND

end
