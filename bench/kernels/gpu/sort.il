mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 64 -l 64 f32[64]:0 f32[1024]:1
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_sort_kernel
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
dcl_cb cb1[2]
call 1026 ; __OpenCL_sort_stub
ret
endfunc ; __OpenCL_sort_kernel
;ARGSTART:__OpenCL_sort_kernel
;version:3:1:111
;device:deverel
;uniqueid:1024
;memory:uavprivate:64
;memory:hwlocal:0
;memory:hwregion:0
;pointer:out:float:1:1:0:uav:12:4:RW:0:1
;pointer:in:float:1:1:16:uav:13:4:RO:0:1
;constarg:1:in
;function:1:1026
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:float*
;reflection:1:float*
;ARGEND:__OpenCL_sort_kernel
mdef(1027)_out(0)_in(1)_outline ; sort
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(13)_stride(4)_length(4)_access(read_only)
dcl_typeless_uav_id(8)_stride(4)_length(80)_access(private)
dcl_literal l24, 0x00000000, 0x00000000, 0x00000000, 0x00000000; f128:i128 00
dcl_literal l21, 0x00000001, 0x00000001, 0x00000001, 0x00000001; f128:i128 42949672974294967297
dcl_literal l25, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
dcl_literal l26, 0x00000003, 0x00000003, 0x00000003, 0x00000003; f128:i128 1288490189112884901891
dcl_literal l20, 0x00000004, 0x00000004, 0x00000004, 0x00000004; f128:i128 1717986918817179869188
dcl_literal l27, 0x00000005, 0x00000005, 0x00000005, 0x00000005; f128:i128 2147483648521474836485
dcl_literal l12, 0x00000006, 0x00000006, 0x00000006, 0x00000006; f128:i128 2576980378225769803782
dcl_literal l19, 0x00000008, 0x00000008, 0x00000008, 0x00000008; f128:i128 3435973837634359738376
dcl_literal l18, 0x0000000C, 0x0000000C, 0x0000000C, 0x0000000C; f128:i128 5153960756451539607564
dcl_literal l14, 0x00000010, 0x00000010, 0x00000010, 0x00000010; f128:i128 6871947675268719476752
dcl_literal l17, 0x00000014, 0x00000014, 0x00000014, 0x00000014; f128:i128 8589934594085899345940
dcl_literal l15, 0x00000020, 0x00000020, 0x00000020, 0x00000020; f128:i128 137438953504137438953504
dcl_literal l16, 0x00000030, 0x00000030, 0x00000030, 0x00000030; f128:i128 206158430256206158430256
dcl_literal l11, 0x00000040, 0x00000040, 0x00000040, 0x00000040; f128:i128 274877907008274877907008
dcl_literal l28, 0xFFFFFFC0, 0xFFFFFFC0, 0xFFFFFFC0, 0xFFFFFFC0; f128:i128 1844674380312661190418446743803126611904
dcl_literal l13, 0xFFFFFFD0, 0xFFFFFFD0, 0xFFFFFFD0, 0xFFFFFFD0; f128:i128 1844674387184608865618446743871846088656
dcl_literal l22, 0xFFFFFFFC, 0xFFFFFFFC, 0xFFFFFFFC, 0xFFFFFFFC; f128:i128 1844674406082464972418446744060824649724
dcl_literal l23, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF; f128:i128 1844674407370955161518446744073709551615
	iadd x0[0], x0[0], l11
	mov r34.x___, in0.y
	mov r47.x___, in0.x
	mov r33, x0[1].xyz0
	mov r46.x___, r33.x000
	ishl r33.x___, r46.x, l12
	iadd r34.x___, r34.x, r33.x
	uav_raw_load_id(13) r35, r34.x
	iadd r40.x___, x0[0], l13
	uav_raw_store_id(8) mem0, r40.x, r35
	iadd r33.x___, r34.x, l14
	uav_raw_load_id(13) r33, r33.x
	iadd r45.x___, r40.x, l14
	uav_raw_store_id(8) mem0, r45.x, r33
	iadd r33.x___, r34.x, l15
	uav_raw_load_id(13) r36, r33.x
	iadd r33.x___, r40.x, l15
	uav_raw_store_id(8) mem0, r33.x, r36
	iadd r33.x___, r34.x, l16
	uav_raw_load_id(13) r34, r33.x
	iadd r33.x___, r40.x, l16
	uav_raw_store_id(8) mem0, r33.x, r34
	mov r38.x___, r35.y000
	iadd r44.x___, r40.x, l17
	ior r43.x___, r40.x, l18
	ior r42.x___, r40.x, l19
	ior r41.x___, r40.x, l20
	mov r39.x___, l21
	whileloop
	mov r35.x___, r41.x
	mov r34.x___, r39.x
	whileloop
	iadd r33.x___, r35.x, l22
	uav_raw_load_id(8) r36.x___, r33.x
	lt r33.x___, r38.x, r36.x
	ixor r37.x___, r33.x, l23
	mov r33.x___, r34.x
	break_logicalnz r37.x
	iadd r34.x___, r34.x, l23
	uav_raw_store_id(8) mem0.x___, r35.x, r36.x
	iadd r35.x___, r35.x, l22
	ieq r36.x___, r34.x, l24
	mov r33.x___, l24
	break_logicalnz r36.x
	endloop
	ishl r33.x___, r33.x, l25
	iadd r33.x___, r40.x, r33.x
	uav_raw_store_id(8) mem0.x___, r33.x, r38.x
	iadd r35.x___, r39.x, l21
	ishl r33.x___, r35.x, l25
	iadd r33.x___, r40.x, r33.x
	uav_raw_load_id(8) r38.x___, r33.x
	mov r34.x___, r42.x
	whileloop
	iadd r33.x___, r34.x, l22
	uav_raw_load_id(8) r36.x___, r33.x
	lt r33.x___, r38.x, r36.x
	ixor r37.x___, r33.x, l23
	mov r33.x___, r35.x
	break_logicalnz r37.x
	iadd r35.x___, r35.x, l23
	uav_raw_store_id(8) mem0.x___, r34.x, r36.x
	iadd r34.x___, r34.x, l22
	ine r36.x___, r35.x, l24
	mov r33.x___, l24
	break_logicalz r36.x
	endloop
	ishl r33.x___, r33.x, l25
	iadd r33.x___, r40.x, r33.x
	uav_raw_store_id(8) mem0.x___, r33.x, r38.x
	iadd r35.x___, r39.x, l25
	ishl r33.x___, r35.x, l25
	iadd r33.x___, r40.x, r33.x
	uav_raw_load_id(8) r38.x___, r33.x
	mov r34.x___, r43.x
	whileloop
	iadd r33.x___, r34.x, l22
	uav_raw_load_id(8) r36.x___, r33.x
	lt r33.x___, r38.x, r36.x
	ixor r37.x___, r33.x, l23
	mov r33.x___, r35.x
	break_logicalnz r37.x
	iadd r35.x___, r35.x, l23
	uav_raw_store_id(8) mem0.x___, r34.x, r36.x
	iadd r34.x___, r34.x, l22
	ine r36.x___, r35.x, l24
	mov r33.x___, l24
	break_logicalz r36.x
	endloop
	ishl r33.x___, r33.x, l25
	iadd r33.x___, r40.x, r33.x
	uav_raw_store_id(8) mem0.x___, r33.x, r38.x
	iadd r35.x___, r39.x, l26
	ishl r33.x___, r35.x, l25
	iadd r33.x___, r40.x, r33.x
	uav_raw_load_id(8) r38.x___, r33.x
	mov r34.x___, r45.x
	whileloop
	iadd r33.x___, r34.x, l22
	uav_raw_load_id(8) r36.x___, r33.x
	lt r33.x___, r38.x, r36.x
	ixor r37.x___, r33.x, l23
	mov r33.x___, r35.x
	break_logicalnz r37.x
	iadd r35.x___, r35.x, l23
	uav_raw_store_id(8) mem0.x___, r34.x, r36.x
	iadd r34.x___, r34.x, l22
	ine r36.x___, r35.x, l24
	mov r33.x___, l24
	break_logicalz r36.x
	endloop
	ishl r33.x___, r33.x, l25
	iadd r33.x___, r40.x, r33.x
	uav_raw_store_id(8) mem0.x___, r33.x, r38.x
	iadd r35.x___, r39.x, l20
	ishl r33.x___, r35.x, l25
	iadd r33.x___, r40.x, r33.x
	uav_raw_load_id(8) r38.x___, r33.x
	mov r34.x___, r44.x
	whileloop
	iadd r33.x___, r34.x, l22
	uav_raw_load_id(8) r36.x___, r33.x
	lt r33.x___, r38.x, r36.x
	ixor r37.x___, r33.x, l23
	mov r33.x___, r35.x
	break_logicalnz r37.x
	iadd r35.x___, r35.x, l23
	uav_raw_store_id(8) mem0.x___, r34.x, r36.x
	iadd r34.x___, r34.x, l22
	ine r36.x___, r35.x, l24
	mov r33.x___, l24
	break_logicalz r36.x
	endloop
	ishl r33.x___, r33.x, l25
	iadd r33.x___, r40.x, r33.x
	uav_raw_store_id(8) mem0.x___, r33.x, r38.x
	iadd r39.x___, r39.x, l27
	ieq r33.x___, r39.x, l14
	break_logicalnz r33.x
	ishl r33.x___, r39.x, l25
	iadd r33.x___, r40.x, r33.x
	uav_raw_load_id(8) r38.x___, r33.x
	iadd r44.x___, r44.x, l17
	iadd r45.x___, r45.x, l17
	iadd r43.x___, r43.x, l17
	iadd r42.x___, r42.x, l17
	iadd r41.x___, r41.x, l17
	endloop
	ishl r33.x___, r46.x, l25
	iadd r34.x___, r47.x, r33.x
	iadd r33.x___, x0[0], l13
	iadd r33.x___, r33.x, l15
	uav_raw_load_id(8) r33.x___, r33.x
	uav_raw_store_id(12) mem0.x___, r34.x, r33.x
	iadd x0[0], x0[0], l28
	ret
mend ; sort
;ARGSTART:sort
;uniqueid:1027
;ARGEND:sort
;DEBUGSTART

;DEBUGEND
func 1026 ; __OpenCL_sort_stub
dcl_typeless_uav_id(8)_stride(4)_length(80)_access(private)
	mov r33, cb1[0]
	mov r34.x___, r33.x000
	mov r33, cb1[1]
	mov r33.x___, r33.x000
	mov r1.x___, r34.x
	mov r1._y__, r33.x
	mcall(1027) (), (r1) ; sort
	ret
ret
endfunc ; __OpenCL_sort_stub
;ARGSTART:__OpenCL_sort_stub
;uniqueid:1026
;memory:uavprivate:0
;function:1:1027
;ARGEND:__OpenCL_sort_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@.str.3
.global@.str.4
.global@.str.5
.global@llvm.readonlypointer.annotations.__OpenCL_sort_kernel
.global@llvm.restrictpointer.annotations.__OpenCL_sort_kernel
.global@llvm.argtypename.annotations.__OpenCL_sort_kernel
.global@llvm.argtypeconst.annotations.__OpenCL_sort_kernel
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
;DEBUGEND

end
