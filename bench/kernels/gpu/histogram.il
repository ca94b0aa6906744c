mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 64 -l 64 i32[64]:0 i32[1280]:1 i32:20
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_histogram_kernel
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
call 1026 ; __OpenCL_histogram_stub
ret
endfunc ; __OpenCL_histogram_kernel
;ARGSTART:__OpenCL_histogram_kernel
;version:3:1:111
;device:deverel
;uniqueid:1024
;memory:uavprivate:128
;memory:hwlocal:0
;memory:hwregion:0
;pointer:out:u32:1:1:0:uav:12:4:RW:0:1
;pointer:in:u32:1:1:16:uav:13:4:RO:0:1
;constarg:1:in
;value:n:u32:1:1:32
;function:1:1026
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:uint*
;reflection:1:uint*
;reflection:2:uint
;ARGEND:__OpenCL_histogram_kernel
mdef(1027)_out(0)_in(1)_outline ; histogram
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(13)_stride(4)_length(4)_access(read_only)
dcl_typeless_uav_id(8)_stride(4)_length(144)_access(private)
dcl_literal l13, 0x00000000, 0x00000000, 0x00000000, 0x00000000; f128:i128 00
dcl_literal l24, 0x00000001, 0x00000001, 0x00000001, 0x00000001; f128:i128 42949672974294967297
dcl_literal l21, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
dcl_literal l25, 0x00000004, 0x00000004, 0x00000004, 0x00000004; f128:i128 1717986918817179869188
dcl_literal l20, 0x00000010, 0x00000010, 0x00000010, 0x00000010; f128:i128 6871947675268719476752
dcl_literal l22, 0x00000019, 0x00000019, 0x00000019, 0x00000019; f128:i128 107374182425107374182425
dcl_literal l19, 0x00000020, 0x00000020, 0x00000020, 0x00000020; f128:i128 137438953504137438953504
dcl_literal l18, 0x00000030, 0x00000030, 0x00000030, 0x00000030; f128:i128 206158430256206158430256
dcl_literal l17, 0x00000040, 0x00000040, 0x00000040, 0x00000040; f128:i128 274877907008274877907008
dcl_literal l16, 0x00000050, 0x00000050, 0x00000050, 0x00000050; f128:i128 343597383760343597383760
dcl_literal l15, 0x00000060, 0x00000060, 0x00000060, 0x00000060; f128:i128 412316860512412316860512
dcl_literal l14, 0x00000070, 0x00000070, 0x00000070, 0x00000070; f128:i128 481036337264481036337264
dcl_literal l23, 0x0000007C, 0x0000007C, 0x0000007C, 0x0000007C; f128:i128 532575944828532575944828
dcl_literal l11, 0x00000080, 0x00000080, 0x00000080, 0x00000080; f128:i128 549755814016549755814016
dcl_literal l27, 0xFFFFFF80, 0xFFFFFF80, 0xFFFFFF80, 0xFFFFFF80; f128:i128 1844674352824870489618446743528248704896
dcl_literal l12, 0xFFFFFF90, 0xFFFFFF90, 0xFFFFFF90, 0xFFFFFF90; f128:i128 1844674359696818164818446743596968181648
dcl_literal l26, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF; f128:i128 1844674407370955161518446744073709551615
	iadd x0[0], x0[0], l11
	mov r36.x___, in0.z
	mov r37.x___, in0.y
	mov r40.x___, in0.x
	iadd r34.x___, x0[0], l12
	mov r35, l13
	uav_raw_store_id(8) mem0, r34.x, r35
	iadd r33.x___, r34.x, l14
	uav_raw_store_id(8) mem0, r33.x, r35
	iadd r33.x___, r34.x, l15
	uav_raw_store_id(8) mem0, r33.x, r35
	iadd r33.x___, r34.x, l16
	uav_raw_store_id(8) mem0, r33.x, r35
	iadd r33.x___, r34.x, l17
	uav_raw_store_id(8) mem0, r33.x, r35
	iadd r33.x___, r34.x, l18
	uav_raw_store_id(8) mem0, r33.x, r35
	iadd r33.x___, r34.x, l19
	uav_raw_store_id(8) mem0, r33.x, r35
	iadd r33.x___, r34.x, l20
	uav_raw_store_id(8) mem0, r33.x, r35
	mov r33, x0[1].xyz0
	mov r39.x___, r33.x000
	ieq r33.x___, r36.x, l13
	if_logicalz r33.x
	imul r33.x___, r39.x, r36.x
	ishl r33.x___, r33.x, l21
	iadd r34.x___, r37.x, r33.x
	iadd r37.x___, x0[0], l12
	whileloop
	uav_raw_load_id(13) r33.x___, r34.x
	ushr r33.x___, r33.x, l22
	iand r33.x___, r33.x, l23
	iadd r35.x___, r37.x, r33.x
	uav_raw_load_id(8) r33.x___, r35.x
	iadd r33.x___, r33.x, l24
	uav_raw_store_id(8) mem0.x___, r35.x, r33.x
	iadd r34.x___, r34.x, l25
	iadd r36.x___, r36.x, l26
	ieq r33.x___, r36.x, l13
	break_logicalnz r33.x
	endloop
	endif
	mov r35.x___, l13
	iadd r38.x___, x0[0], l12
	mov r36.x___, l13
	whileloop
	iadd r37.x___, r38.x, r35.x
	uav_raw_load_id(8) r34, r37.x
	mov r33.x___, r34.x000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.y000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.z000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.w000
	umax r36.x___, r36.x, r33.x
	iadd r33.x___, r37.x, l20
	uav_raw_load_id(8) r34, r33.x
	mov r33.x___, r34.x000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.y000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.z000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.w000
	umax r36.x___, r36.x, r33.x
	iadd r33.x___, r37.x, l19
	uav_raw_load_id(8) r34, r33.x
	mov r33.x___, r34.x000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.y000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.z000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.w000
	umax r36.x___, r36.x, r33.x
	iadd r33.x___, r37.x, l18
	uav_raw_load_id(8) r34, r33.x
	mov r33.x___, r34.x000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.y000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.z000
	umax r36.x___, r36.x, r33.x
	mov r33.x___, r34.w000
	umax r36.x___, r36.x, r33.x
	iadd r35.x___, r35.x, l17
	ieq r33.x___, r35.x, l11
	break_logicalnz r33.x
	endloop
	ishl r33.x___, r39.x, l21
	iadd r33.x___, r40.x, r33.x
	uav_raw_store_id(12) mem0.x___, r33.x, r36.x
	iadd x0[0], x0[0], l27
	ret
mend ; histogram
;ARGSTART:histogram
;uniqueid:1027
;ARGEND:histogram
;DEBUGSTART

;DEBUGEND
func 1026 ; __OpenCL_histogram_stub
dcl_typeless_uav_id(8)_stride(4)_length(144)_access(private)
	mov r33, cb1[0]
	mov r35.x___, r33.x000
	mov r33, cb1[1]
	mov r34.x___, r33.x000
	mov r33, cb1[2]
	mov r33.x___, r33.x000
	mov r1.x___, r35.x
	mov r1._y__, r34.x
	mov r1.__z_, r33.x
	mcall(1027) (), (r1) ; histogram
	ret
ret
endfunc ; __OpenCL_histogram_stub
;ARGSTART:__OpenCL_histogram_stub
;uniqueid:1026
;memory:uavprivate:0
;function:1:1027
;ARGEND:__OpenCL_histogram_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@.str.3
.global@.str.4
.global@.str.5
.global@.str.6
.global@llvm.readonlypointer.annotations.__OpenCL_histogram_kernel
.global@llvm.restrictpointer.annotations.__OpenCL_histogram_kernel
.global@llvm.argtypename.annotations.__OpenCL_histogram_kernel
.global@llvm.argtypeconst.annotations.__OpenCL_histogram_kernel
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
;DEBUGEND

end
