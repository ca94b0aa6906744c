mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 64 -l 64 i32[64]:0 i32[200]:1 i64:200
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_checksum_kernel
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
call 1026 ; __OpenCL_checksum_stub
ret
endfunc ; __OpenCL_checksum_kernel
;ARGSTART:__OpenCL_checksum_kernel
;version:3:1:111
;device:deverel
;uniqueid:1024
;memory:uavprivate:0
;memory:hwlocal:0
;memory:hwregion:0
;pointer:out:u32:1:1:0:uav:12:4:RW:0:1
;pointer:in:u32:1:1:16:uav:13:4:RO:0:1
;constarg:1:in
;value:n:i64:1:1:32
;function:1:1026
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:uint*
;reflection:1:uint*
;reflection:2:long
;ARGEND:__OpenCL_checksum_kernel
mdef(1027)_out(0)_in(1)_outline ; checksum
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(13)_stride(4)_length(4)_access(read_only)
dcl_literal l12, 0x00000000, 0x00000000, 0x00000000, 0x00000000; f128:i128 00
dcl_literal l11, 0x00000001, 0x00000000, 0x00000001, 0x00000000; f128:i128 11
dcl_literal l15, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
dcl_literal l14, 0x00000004, 0x00000004, 0x00000004, 0x00000004; f128:i128 1717986918817179869188
dcl_literal l13, 0x0000001F, 0x0000001F, 0x0000001F, 0x0000001F; f128:i128 133143986207133143986207
	mov r37.xy__, in0.zwzw
	mov r35.x___, in0.y
	mov r39.x___, in0.x
	mov r33, x0[1].xyz0
	mov r38.x___, r33.x000
	i64lt r33.x___, r37.xyxy, l11
	mov r36.x___, r38.x
	if_logicalz r33.x
	mov r34.xy__, l12
	mov r36.x___, r38.x
	whileloop
	imul r36.x___, r36.x, l13
	uav_raw_load_id(13) r33.x___, r35.x
	iadd r36.x___, r33.x, r36.x
	i64add r34.xy__, r34.xyxy, l11
	i64lt r33.x___, r34.xyxy, r37.xyxy
	iadd r35.x___, r35.x, l14
	break_logicalz r33.x
	endloop
	endif
	ishl r33.x___, r38.x, l15
	iadd r33.x___, r39.x, r33.x
	uav_raw_store_id(12) mem0.x___, r33.x, r36.x
	ret
mend ; checksum
;ARGSTART:checksum
;uniqueid:1027
;ARGEND:checksum
;DEBUGSTART

;DEBUGEND
func 1026 ; __OpenCL_checksum_stub
	mov r33, cb1[2]
	mov r34.x___, r33.y000
	mov r33.x___, r33.x000
	iadd r35.xy__, r33.x000, r34.0x00
	mov r33, cb1[0]
	mov r34.x___, r33.x000
	mov r33, cb1[1]
	mov r33.x___, r33.x000
	mov r1.x___, r34.x
	mov r1._y__, r33.x
	mov r1.__zw, r35.xyxy
	mcall(1027) (), (r1) ; checksum
	ret
ret
endfunc ; __OpenCL_checksum_stub
;ARGSTART:__OpenCL_checksum_stub
;uniqueid:1026
;memory:uavprivate:0
;function:1:1027
;ARGEND:__OpenCL_checksum_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@.str.3
.global@.str.4
.global@.str.5
.global@.str.6
.global@.str.7
.global@llvm.readonlypointer.annotations.__OpenCL_checksum_kernel
.global@llvm.signedOrSignedpointee.annotations.__OpenCL_checksum_kernel
.global@llvm.restrictpointer.annotations.__OpenCL_checksum_kernel
.global@llvm.argtypename.annotations.__OpenCL_checksum_kernel
.global@llvm.argtypeconst.annotations.__OpenCL_checksum_kernel
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
;DEBUGEND

end
