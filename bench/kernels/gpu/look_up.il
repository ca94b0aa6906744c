mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 8,8 -l 8,8 f32[256]:0 f32[256]:1 f32[107811]:1 i32:8
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_look_up_kernel
dcl_max_thread_per_group 64
dcl_wavesize 64
dcl_indexed_temp_array x0[10]
mov x0[6], cb0[8].xy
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
dcl_cb cb1[4]
call 1026 ; __OpenCL_look_up_stub
ret
endfunc ; __OpenCL_look_up_kernel
;ARGSTART:__OpenCL_look_up_kernel
;version:2:1:88
;device:deverel
;uniqueid:1024
;memory:uavprivate:0
;memory:hwlocal:0
;memory:hwregion:0
;WavesPerSimdHint:0
;pointer:out:float:1:1:0:uav:11:16:RW:0:0
;pointer:in:float:1:1:16:uav:12:16:RW:0:0
;pointer:table:float:1:1:32:uav:13:4:RW:0:0
;value:w:i32:1:1:48
;function:1:1026
;memory:64bitABI
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:float4*
;reflection:1:float4*
;reflection:2:float*
;reflection:3:int
;ARGEND:__OpenCL_look_up_kernel
mdef(1027)_out(0)_in(2)_outline ; look_up
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(13)_stride(4)_length(4)_access(read_write)
dcl_literal l13, 0x00000000, 0x00000000, 0x00000000, 0x00000000; f128:i128 00
dcl_literal l27, 0x00000008, 0x00000000, 0x00000008, 0x00000000; f128:i128 88
dcl_literal l20, 0x0000000C, 0x00000000, 0x0000000C, 0x00000000; f128:i128 1212
dcl_literal l28, 0x00000014, 0x00000000, 0x00000014, 0x00000000; f128:i128 2020
dcl_literal l21, 0x0000018C, 0x00000000, 0x0000018C, 0x00000000; f128:i128 396396
dcl_literal l29, 0x00000194, 0x00000000, 0x00000194, 0x00000000; f128:i128 404404
dcl_literal l22, 0x00000198, 0x00000000, 0x00000198, 0x00000000; f128:i128 408408
dcl_literal l30, 0x000001A0, 0x00000000, 0x000001A0, 0x00000000; f128:i128 416416
dcl_literal l23, 0x0000330C, 0x00000000, 0x0000330C, 0x00000000; f128:i128 1306813068
dcl_literal l31, 0x00003314, 0x00000000, 0x00003314, 0x00000000; f128:i128 1307613076
dcl_literal l24, 0x00003318, 0x00000000, 0x00003318, 0x00000000; f128:i128 1308013080
dcl_literal l32, 0x00003320, 0x00000000, 0x00003320, 0x00000000; f128:i128 1308813088
dcl_literal l25, 0x00003498, 0x00000000, 0x00003498, 0x00000000; f128:i128 1346413464
dcl_literal l33, 0x000034A0, 0x00000000, 0x000034A0, 0x00000000; f128:i128 1347213472
dcl_literal l26, 0x000034A4, 0x00000000, 0x000034A4, 0x00000000; f128:i128 1347613476
dcl_literal l34, 0x000034AC, 0x00000000, 0x000034AC, 0x00000000; f128:i128 1348413484
dcl_literal l19, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
dcl_literal l18, 0x00000003, 0x00000003, 0x00000003, 0x00000003; f128:i128 1288490189112884901891
dcl_literal l12, 0x00000004, 0x00000004, 0x00000004, 0x00000004; f128:i128 1717986918817179869188
dcl_literal l11, 0x0000001F, 0x0000001F, 0x0000001F, 0x0000001F; f128:i128 133143986207133143986207
dcl_literal l16, 0x00000021, 0x00000021, 0x00000021, 0x00000021; f128:i128 141733920801141733920801
dcl_literal l17, 0x00000441, 0x00000441, 0x00000441, 0x00000441; f128:i128 46772193864334677219386433
dcl_literal l35, 0x3D000000, 0x3D000000, 0x3D000000, 0x3D000000; f128:i128 43955132373370142724395513237337014272
dcl_literal l14, 0x3F800000, 0x3F800000, 0x3F800000, 0x3F800000; f128:i128 45756572224737771524575657222473777152
dcl_literal l15, 0x42000000, 0x42000000, 0x42000000, 0x42000000; f128:i128 47558012076105400324755801207610540032
	mov r35.x___, in1.z
	mov r37.xy__, in1.xyxy
	mov r36.xy__, in0.zwzw
	mov r52.xy__, in0.xyxy
	mov r34, x0[1].xyz0
	mov r33.x___, r34.y000
	imul r35.x___, r33.x, r35.x
	mov r33.x___, r34.x000
	iadd r34.x___, r35.x, r33.x
	ishr r33.x___, r34.x, l11
	iadd r33.xy__, r34.x000, r33.0x00
	i64shl r51.xy__, r33.xyxy, l12
	i64add r33.xy__, r36.xyxy, r51.xyxy
	uav_raw_load_addr(64)_id(12) r34, r33.xyxy
	mov r33.x___, r34.y000
	max_ieee r33.x___, r33.x, l13
	min_ieee r35.x___, r33.x, l14
	mov r33.x___, r34.x000
	max_ieee r33.x___, r33.x, l13
	min_ieee r33.x___, r33.x, l14
	mov r33, r33.x
	iadd r35, r33.x0zw, r35.0x00
	mov r33.x___, r34.z000
	max_ieee r33.x___, r33.x, l13
	min_ieee r33.x___, r33.x, l14
	iadd r35, r35.xy0w, r33.00x0
	mov r33.x___, r34.w000
	max_ieee r33.x___, r33.x, l13
	min_ieee r33.x___, r33.x, l14
	iadd r33, r35.xyz0, r33.000x
	mul_ieee r50, r33, l15
	mov r38.x___, r50.x000
	ftoi r33.x___, r38.x
	imin r36.x___, r33.x, l11
	mov r40.x___, r50.y000
	ftoi r33.x___, r40.x
	imin r39.x___, r33.x, l11
	imul r33.x___, r39.x, l16
	iadd r34.x___, r33.x, r36.x
	mov r49.x___, r50.z000
	ftoi r33.x___, r49.x
	imin r46.x___, r33.x, l11
	imul r33.x___, r46.x, l17
	iadd r33.x___, r34.x, r33.x
	imul r34.x___, r33.x, l18
	ishr r33.x___, r34.x, l11
	iadd r33.xy__, r34.x000, r33.0x00
	i64shl r33.xy__, r33.xyxy, l19
	i64add r34.xy__, r37.xyxy, r33.xyxy
	uav_raw_load_addr(64)_id(13) r48.xy__, r34.xyxy
	mov r35.x___, r48.y000
	i64add r33.xy__, r34.xyxy, l20
	uav_raw_load_addr(64)_id(13) r47.xy__, r33.xyxy
	mov r33.x___, r47.y000
	sub r37.x___, r33.x, r35.x
	itof r33.x___, r36.x
	sub r36.x___, r38.x, r33.x
	mul_ieee r33.x___, r36.x, r37.x
	add r37.x___, r35.x, r33.x
	i64add r33.xy__, r34.xyxy, l21
	uav_raw_load_addr(64)_id(13) r45.xy__, r33.xyxy
	mov r35.x___, r45.y000
	i64add r33.xy__, r34.xyxy, l22
	uav_raw_load_addr(64)_id(13) r44.xy__, r33.xyxy
	mov r33.x___, r44.y000
	sub r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r36.x, r33.x
	add r33.x___, r35.x, r33.x
	sub r35.x___, r33.x, r37.x
	itof r33.x___, r39.x
	sub r39.x___, r40.x, r33.x
	mul_ieee r33.x___, r39.x, r35.x
	add r38.x___, r37.x, r33.x
	i64add r33.xy__, r34.xyxy, l23
	uav_raw_load_addr(64)_id(13) r43.xy__, r33.xyxy
	mov r35.x___, r43.y000
	i64add r33.xy__, r34.xyxy, l24
	uav_raw_load_addr(64)_id(13) r42.xy__, r33.xyxy
	mov r33.x___, r42.y000
	sub r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r36.x, r33.x
	add r37.x___, r35.x, r33.x
	i64add r33.xy__, r34.xyxy, l25
	uav_raw_load_addr(64)_id(13) r41.xy__, r33.xyxy
	mov r35.x___, r41.y000
	i64add r33.xy__, r34.xyxy, l26
	uav_raw_load_addr(64)_id(13) r40.xy__, r33.xyxy
	mov r33.x___, r40.y000
	sub r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r36.x, r33.x
	add r33.x___, r35.x, r33.x
	sub r33.x___, r33.x, r37.x
	mul_ieee r33.x___, r39.x, r33.x
	add r33.x___, r37.x, r33.x
	sub r35.x___, r33.x, r38.x
	itof r33.x___, r46.x
	sub r46.x___, r49.x, r33.x
	mul_ieee r33.x___, r46.x, r35.x
	add r49.x___, r38.x, r33.x
	mov r35.x___, r48.x000
	mov r33.x___, r47.x000
	sub r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r36.x, r33.x
	add r37.x___, r35.x, r33.x
	mov r35.x___, r45.x000
	mov r33.x___, r44.x000
	sub r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r36.x, r33.x
	add r33.x___, r35.x, r33.x
	sub r33.x___, r33.x, r37.x
	mul_ieee r33.x___, r39.x, r33.x
	add r38.x___, r37.x, r33.x
	mov r35.x___, r43.x000
	mov r33.x___, r42.x000
	sub r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r36.x, r33.x
	add r37.x___, r35.x, r33.x
	mov r35.x___, r41.x000
	mov r33.x___, r40.x000
	sub r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r36.x, r33.x
	add r33.x___, r35.x, r33.x
	sub r33.x___, r33.x, r37.x
	mul_ieee r33.x___, r39.x, r33.x
	add r33.x___, r37.x, r33.x
	sub r33.x___, r33.x, r38.x
	mul_ieee r33.x___, r46.x, r33.x
	add r33.x___, r38.x, r33.x
	mov r33, r33.x
	iadd r40, r33.x0zw, r49.0x00
	i64add r33.xy__, r34.xyxy, l27
	uav_raw_load_addr(64)_id(13) r35.x___, r33.xyxy
	i64add r33.xy__, r34.xyxy, l28
	uav_raw_load_addr(64)_id(13) r33.x___, r33.xyxy
	sub r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r36.x, r33.x
	add r37.x___, r35.x, r33.x
	i64add r33.xy__, r34.xyxy, l29
	uav_raw_load_addr(64)_id(13) r35.x___, r33.xyxy
	i64add r33.xy__, r34.xyxy, l30
	uav_raw_load_addr(64)_id(13) r33.x___, r33.xyxy
	sub r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r36.x, r33.x
	add r33.x___, r35.x, r33.x
	sub r33.x___, r33.x, r37.x
	mul_ieee r33.x___, r39.x, r33.x
	add r38.x___, r37.x, r33.x
	i64add r33.xy__, r34.xyxy, l31
	uav_raw_load_addr(64)_id(13) r35.x___, r33.xyxy
	i64add r33.xy__, r34.xyxy, l32
	uav_raw_load_addr(64)_id(13) r33.x___, r33.xyxy
	sub r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r36.x, r33.x
	add r37.x___, r35.x, r33.x
	i64add r33.xy__, r34.xyxy, l33
	uav_raw_load_addr(64)_id(13) r35.x___, r33.xyxy
	i64add r33.xy__, r34.xyxy, l34
	uav_raw_load_addr(64)_id(13) r33.x___, r33.xyxy
	sub r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r36.x, r33.x
	add r33.x___, r35.x, r33.x
	sub r33.x___, r33.x, r37.x
	mul_ieee r33.x___, r39.x, r33.x
	add r33.x___, r37.x, r33.x
	sub r33.x___, r33.x, r38.x
	mul_ieee r33.x___, r46.x, r33.x
	add r33.x___, r38.x, r33.x
	iadd r34, r40.xy0w, r33.00x0
	mov r33.x___, r50.w000
	mul_ieee r33.x___, r33.x, l35
	iadd r34, r34.xyz0, r33.000x
	i64add r33.xy__, r52.xyxy, r51.xyxy
	uav_raw_store_addr(64)_id(11) mem0, r33.xyxy, r34
	ret
mend ; look_up
;ARGSTART:look_up
;uniqueid:1027
;memory:64bitABI
;ARGEND:look_up
;DEBUGSTART

;DEBUGEND
func 1026 ; __OpenCL_look_up_stub
	mov r33, cb1[0]
	mov r34.x___, r33.y000
	mov r33.x___, r33.x000
	iadd r36.xy__, r33.x000, r34.0x00
	mov r33, cb1[1]
	mov r34.x___, r33.y000
	mov r33.x___, r33.x000
	iadd r35.xy__, r33.x000, r34.0x00
	mov r33, cb1[2]
	mov r34.x___, r33.y000
	mov r33.x___, r33.x000
	iadd r34.xy__, r33.x000, r34.0x00
	mov r33, cb1[3]
	mov r33.x___, r33.x000
	mov r1.xy__, r36.xyxy
	mov r1.__zw, r35.xyxy
	mov r2.xy__, r34.xyxy
	mov r2.__z_, r33.x
	mcall(1027) (), (r1, r2) ; look_up
	ret
ret
endfunc ; __OpenCL_look_up_stub
;ARGSTART:__OpenCL_look_up_stub
;uniqueid:1026
;memory:uavprivate:0
;function:1:1027
;memory:64bitABI
;ARGEND:__OpenCL_look_up_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@.str.3
.global@.str.4
.global@.str.5
.global@.str.6
.global@llvm.signedOrSignedpointee.annotations.__OpenCL_look_up_kernel
.global@llvm.argtypename.annotations.__OpenCL_look_up_kernel
.global@llvm.argtypeconst.annotations.__OpenCL_look_up_kernel
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
;DEBUGEND

end
