mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 16,16 -l 8,8 f32[256]:1 f32[256]:1 f32[256]:0 i32:16
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_tiles_kernel
dcl_max_thread_per_group 256
dcl_lds_id(2) 256
dcl_lds_id(3) 256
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
dcl_cb cb1[4]
call 1028 ; __OpenCL_tiles_stub
ret
endfunc ; __OpenCL_tiles_kernel
;ARGSTART:__OpenCL_tiles_kernel
;version:3:1:111
;device:deverel
;uniqueid:1024
;memory:uavprivate:0
;memory:hwlocal:512
;memory:hwregion:0
;pointer:a:float:1:1:0:uav:12:4:RO:0:0
;constarg:0:a
;pointer:b:float:1:1:16:uav:13:4:RO:0:0
;constarg:1:b
;pointer:c:float:1:1:32:uav:14:4:RW:0:0
;value:n:i32:1:1:48
;function:1:1028
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:float*
;reflection:1:float*
;reflection:2:float*
;reflection:3:int
;ARGEND:__OpenCL_tiles_kernel
mdef(1029)_out(0)_in(1)_outline ; tiles
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_only)
dcl_typeless_uav_id(13)_stride(4)_length(4)_access(read_only)
dcl_typeless_uav_id(14)_stride(4)_length(4)_access(read_write)
dcl_literal l11, 0x00000000, 0x00000000, 0x00000000, 0x00000000; f128:i128 00
dcl_literal l12, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
dcl_literal l14, 0x00000004, 0x00000004, 0x00000004, 0x00000004; f128:i128 1717986918817179869188
dcl_literal l13, 0x00000005, 0x00000005, 0x00000005, 0x00000005; f128:i128 2147483648521474836485
dcl_literal l15, 0x00000008, 0x00000008, 0x00000008, 0x00000008; f128:i128 3435973837634359738376
dcl_literal l16, 0x0000000C, 0x0000000C, 0x0000000C, 0x0000000C; f128:i128 5153960756451539607564
dcl_literal l21, 0x00000010, 0x00000010, 0x00000010, 0x00000010; f128:i128 6871947675268719476752
dcl_literal l20, 0x00000014, 0x00000014, 0x00000014, 0x00000014; f128:i128 8589934594085899345940
dcl_literal l22, 0x00000018, 0x00000018, 0x00000018, 0x00000018; f128:i128 103079215128103079215128
dcl_literal l23, 0x0000001C, 0x0000001C, 0x0000001C, 0x0000001C; f128:i128 120259084316120259084316
dcl_literal l17, 0x00000020, 0x00000020, 0x00000020, 0x00000020; f128:i128 137438953504137438953504
dcl_literal l18, 0x00000040, 0x00000040, 0x00000040, 0x00000040; f128:i128 274877907008274877907008
dcl_literal l19, 0x00000060, 0x00000060, 0x00000060, 0x00000060; f128:i128 412316860512412316860512
dcl_literal l24, 0x00000080, 0x00000080, 0x00000080, 0x00000080; f128:i128 549755814016549755814016
dcl_literal l25, 0x000000A0, 0x000000A0, 0x000000A0, 0x000000A0; f128:i128 687194767520687194767520
dcl_literal l26, 0x000000C0, 0x000000C0, 0x000000C0, 0x000000C0; f128:i128 824633721024824633721024
dcl_literal l27, 0x000000E0, 0x000000E0, 0x000000E0, 0x000000E0; f128:i128 962072674528962072674528
	mov r59.x___, in0.w
	mov r62.x___, in0.z
	mov r37.x___, in0.y
	mov r36.x___, in0.x
	mov r33, x0[1].xyz0
	mov r35.x___, r33.y000
	mov r61.x___, r33.x000
	ilt r33.x___, l11, r59.x
	if_logicalnz r33.x
	mov r33, vTidInGrp0.xyz
	mov r34.x___, r33.y000
	mov r33.x___, r33.x000
	ishl r47.x___, r33.x, l12
	ishl r45.x___, r34.x, l13
	iadd r41.x___, r45.x, r47.x
	imul r60.x___, r35.x, r59.x
	iadd r33.x___, r33.x, r60.x
	ishl r33.x___, r33.x, l12
	iadd r39.x___, r36.x, r33.x
	imul r33.x___, r34.x, r59.x
	iadd r33.x___, r61.x, r33.x
	ishl r33.x___, r33.x, l12
	iadd r38.x___, r37.x, r33.x
	ishl r58.x___, r59.x, l13
	mov r40.x___, l11
	mov r37.x___, l11
	iadd r57.x___, r45.x, l14
	iadd r56.x___, r45.x, l15
	iadd r55.x___, r45.x, l16
	iadd r54.x___, r47.x, l17
	iadd r53.x___, r47.x, l18
	iadd r52.x___, r47.x, l19
	iadd r51.x___, r45.x, l20
	iadd r50.x___, r45.x, l21
	iadd r49.x___, r45.x, l22
	iadd r48.x___, r45.x, l23
	iadd r46.x___, r47.x, l24
	iadd r44.x___, r47.x, l25
	iadd r43.x___, r47.x, l26
	iadd r42.x___, r47.x, l27
	whileloop
	uav_raw_load_id(12) r33.x___, r39.x
	lds_store_id(2) r41.x, r33.x
	uav_raw_load_id(13) r33.x___, r38.x
	lds_store_id(3) r41.x, r33.x
	fence_threads_lds
	lds_load_id(2) r34.x___, r57.x
	lds_load_id(2) r33.x___, r45.x
	mov r33, r33.x
	iadd r34, r33.x0zw, r34.0x00
	lds_load_id(2) r33.x___, r56.x
	iadd r34, r34.xy0w, r33.00x0
	lds_load_id(2) r33.x___, r55.x
	iadd r34, r34.xyz0, r33.000x
	mov r35.x___, r34.y000
	lds_load_id(3) r33.x___, r54.x
	mul_ieee r36.x___, r35.x, r33.x
	mov r35.x___, r34.x000
	lds_load_id(3) r33.x___, r47.x
	mul_ieee r33.x___, r35.x, r33.x
	add r33.x___, r40.x, r33.x
	add r36.x___, r33.x, r36.x
	mov r35.x___, r34.z000
	lds_load_id(3) r33.x___, r53.x
	mul_ieee r33.x___, r35.x, r33.x
	add r35.x___, r36.x, r33.x
	mov r34.x___, r34.w000
	lds_load_id(3) r33.x___, r52.x
	mul_ieee r33.x___, r34.x, r33.x
	add r36.x___, r35.x, r33.x
	lds_load_id(2) r34.x___, r51.x
	lds_load_id(2) r33.x___, r50.x
	mov r33, r33.x
	iadd r34, r33.x0zw, r34.0x00
	lds_load_id(2) r33.x___, r49.x
	iadd r34, r34.xy0w, r33.00x0
	lds_load_id(2) r33.x___, r48.x
	iadd r34, r34.xyz0, r33.000x
	mov r35.x___, r34.x000
	lds_load_id(3) r33.x___, r46.x
	mul_ieee r33.x___, r35.x, r33.x
	add r36.x___, r36.x, r33.x
	mov r35.x___, r34.y000
	lds_load_id(3) r33.x___, r44.x
	mul_ieee r33.x___, r35.x, r33.x
	add r36.x___, r36.x, r33.x
	mov r35.x___, r34.z000
	lds_load_id(3) r33.x___, r43.x
	mul_ieee r33.x___, r35.x, r33.x
	add r35.x___, r36.x, r33.x
	mov r34.x___, r34.w000
	lds_load_id(3) r33.x___, r42.x
	mul_ieee r33.x___, r34.x, r33.x
	add r40.x___, r35.x, r33.x
	iadd r38.x___, r38.x, r58.x
	iadd r37.x___, r37.x, l15
	ilt r33.x___, r37.x, r59.x
	fence_threads_lds
	iadd r39.x___, r39.x, l17
	break_logicalz r33.x
	endloop
	else
	imul r60.x___, r35.x, r59.x
	mov r40.x___, l11
	endif
	iadd r33.x___, r60.x, r61.x
	ishl r33.x___, r33.x, l12
	iadd r33.x___, r62.x, r33.x
	uav_raw_store_id(14) mem0.x___, r33.x, r40.x
	ret
mend ; tiles
;ARGSTART:tiles
;uniqueid:1029
;ARGEND:tiles
;DEBUGSTART

;DEBUGEND
func 1028 ; __OpenCL_tiles_stub
	mov r33, cb1[0]
	mov r36.x___, r33.x000
	mov r33, cb1[1]
	mov r35.x___, r33.x000
	mov r33, cb1[2]
	mov r34.x___, r33.x000
	mov r33, cb1[3]
	mov r33.x___, r33.x000
	mov r1.x___, r36.x
	mov r1._y__, r35.x
	mov r1.__z_, r34.x
	mov r1.___w, r33.x
	mcall(1029) (), (r1) ; tiles
	ret
ret
endfunc ; __OpenCL_tiles_stub
;ARGSTART:__OpenCL_tiles_stub
;uniqueid:1028
;memory:uavprivate:0
;function:1:1029
;ARGEND:__OpenCL_tiles_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@.str.3
.global@.str.4
.global@.str.5
.global@.str.6
.global@llvm.signedOrSignedpointee.annotations.__OpenCL_tiles_kernel
.global@llvm.argtypename.annotations.__OpenCL_tiles_kernel
.global@llvm.argtypeconst.annotations.__OpenCL_tiles_kernel
.global@tiles_cllocal_ta:0
.global@tiles_cllocal_tb:0
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
;DEBUGEND

end
