mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 8,8 -l 8,8 f32[100]:0 f32[100]:1 i32:10
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_blur_kernel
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
dcl_cb cb1[3]
call 1026 ; __OpenCL_blur_stub
ret
endfunc ; __OpenCL_blur_kernel
;ARGSTART:__OpenCL_blur_kernel
;version:2:1:88
;device:deverel
;uniqueid:1024
;memory:uavprivate:0
;memory:hwlocal:0
;memory:hwregion:0
;pointer:out:float:1:1:0:uav:11:4:RW:0:0
;pointer:in:float:1:1:16:uav:12:4:RW:0:0
;value:w:i32:1:1:32
;function:1:1026
;memory:64bitABI
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:float*
;reflection:1:float*
;reflection:2:int
;ARGEND:__OpenCL_blur_kernel
mdef(1027)_out(0)_in(2)_outline ; blur
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_write)
dcl_literal l13, 0x00000008, 0x00000000, 0x00000008, 0x00000000; f128:i128 88
dcl_literal l15, 0x00000001, 0x00000001, 0x00000001, 0x00000001; f128:i128 42949672974294967297
dcl_literal l12, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
dcl_literal l11, 0x0000001F, 0x0000001F, 0x0000001F, 0x0000001F; f128:i128 133143986207133143986207
dcl_literal l17, 0x40200000, 0x40200000, 0x40200000, 0x40200000; f128:i128 46206932187579678724620693218757967872
dcl_literal l16, 0x41200000, 0x41200000, 0x41200000, 0x41200000; f128:i128 46927508128126730244692750812812673024
dcl_literal l14, 0x41A00000, 0x41A00000, 0x41A00000, 0x41A00000; f128:i128 47287796098400256004728779609840025600
	mov r39.x___, in1.x
	mov r41.xy__, in0.zwzw
	mov r44.xy__, in0.xyxy
	mov r35, x0[1].xyz0
	mov r37.x___, r35.y000
	imul r34.x___, r37.x, r39.x
	ishr r33.x___, r34.x, l11
	iadd r34.xy__, r34.x000, r33.0x00
	mov r42.x___, r35.x000
	ishr r33.x___, r42.x, l11
	iadd r36.xy__, r42.x000, r33.0x00
	i64add r33.xy__, r34.xyxy, r36.xyxy
	i64shl r33.xy__, r33.xyxy, l12
	i64add r34.xy__, r41.xyxy, r33.xyxy
	i64add r33.xy__, r34.xyxy, l13
	uav_raw_load_addr(64)_id(12) r35.x___, r33.xyxy
	uav_raw_load_addr(64)_id(12) r38.xy__, r34.xyxy
	mov r33.x___, r38.x000
	add r35.x___, r33.x, r35.x
	iadd r33.x___, r37.x, l12
	imul r34.x___, r33.x, r39.x
	ishr r33.x___, r34.x, l11
	iadd r33.xy__, r34.x000, r33.0x00
	i64add r33.xy__, r33.xyxy, r36.xyxy
	i64shl r33.xy__, r33.xyxy, l12
	i64add r34.xy__, r41.xyxy, r33.xyxy
	uav_raw_load_addr(64)_id(12) r40.xy__, r34.xyxy
	mov r33.x___, r40.x000
	add r35.x___, r35.x, r33.x
	i64add r33.xy__, r34.xyxy, l13
	uav_raw_load_addr(64)_id(12) r33.x___, r33.xyxy
	add r33.x___, r35.x, r33.x
	div_zeroop(infinity) r43.x___, r33.x, l14
	mov r38.x___, r38.y000
	iadd r33.x___, r37.x, l15
	imul r35.x___, r33.x, r39.x
	ishr r33.x___, r35.x, l11
	iadd r33.xy__, r35.x000, r33.0x00
	i64add r33.xy__, r33.xyxy, r36.xyxy
	i64shl r33.xy__, r33.xyxy, l12
	i64add r34.xy__, r41.xyxy, r33.xyxy
	uav_raw_load_addr(64)_id(12) r36.xy__, r34.xyxy
	mov r33.x___, r36.x000
	add r37.x___, r38.x, r33.x
	i64add r33.xy__, r34.xyxy, l13
	uav_raw_load_addr(64)_id(12) r33.x___, r33.xyxy
	add r34.x___, r37.x, r33.x
	mov r33.x___, r40.y000
	add r33.x___, r34.x, r33.x
	div_zeroop(infinity) r33.x___, r33.x, l16
	add r34.x___, r43.x, r33.x
	mov r33.x___, r36.y000
	div_zeroop(infinity) r33.x___, r33.x, l17
	add r36.x___, r33.x, r34.x
	iadd r33.x___, r42.x, r35.x
	iadd r34.x___, r33.x, l15
	ishr r33.x___, r34.x, l11
	iadd r33.xy__, r34.x000, r33.0x00
	i64shl r33.xy__, r33.xyxy, l12
	i64add r33.xy__, r44.xyxy, r33.xyxy
	uav_raw_store_addr(64)_id(11) mem0.x___, r33.xyxy, r36.x
	ret
mend ; blur
;ARGSTART:blur
;uniqueid:1027
;memory:64bitABI
;ARGEND:blur
;DEBUGSTART

;DEBUGEND
func 1026 ; __OpenCL_blur_stub
	mov r33, cb1[0]
	mov r34.x___, r33.y000
	mov r33.x___, r33.x000
	iadd r35.xy__, r33.x000, r34.0x00
	mov r33, cb1[1]
	mov r34.x___, r33.y000
	mov r33.x___, r33.x000
	iadd r34.xy__, r33.x000, r34.0x00
	mov r33, cb1[2]
	mov r33.x___, r33.x000
	mov r1.xy__, r35.xyxy
	mov r1.__zw, r34.xyxy
	mov r2.x___, r33.x
	mcall(1027) (), (r1, r2) ; blur
	ret
ret
endfunc ; __OpenCL_blur_stub
;ARGSTART:__OpenCL_blur_stub
;uniqueid:1026
;memory:uavprivate:0
;function:1:1027
;memory:64bitABI
;ARGEND:__OpenCL_blur_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@.str.3
.global@.str.4
.global@llvm.signedOrSignedpointee.annotations.__OpenCL_blur_kernel
.global@llvm.argtypename.annotations.__OpenCL_blur_kernel
.global@llvm.argtypeconst.annotations.__OpenCL_blur_kernel
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
;DEBUGEND

end
