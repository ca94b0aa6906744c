mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 64 -l 64 f32[1024]:0 f32[1024]:1
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_inverse_kernel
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
call 1026 ; __OpenCL_inverse_stub
ret
endfunc ; __OpenCL_inverse_kernel
;ARGSTART:__OpenCL_inverse_kernel
;version:3:1:111
;device:deverel
;uniqueid:1024
;memory:uavprivate:128
;memory:hwlocal:0
;memory:hwregion:0
;pointer:out:float:1:1:0:uav:12:16:RW:0:0
;pointer:in:float:1:1:16:uav:13:16:RO:0:0
;constarg:1:in
;function:1:1026
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:float4*
;reflection:1:float4*
;ARGEND:__OpenCL_inverse_kernel
mdef(1027)_out(0)_in(1)_outline ; inverse
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(13)_stride(4)_length(4)_access(read_only)
dcl_typeless_uav_id(8)_stride(4)_length(144)_access(private)
dcl_literal l16, 0x00000000, 0x00000000, 0x00000000, 0x00000000; f128:i128 00
dcl_literal l18, 0x00000001, 0x00000001, 0x00000001, 0x00000001; f128:i128 42949672974294967297
dcl_literal l17, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
dcl_literal l24, 0x00000003, 0x00000003, 0x00000003, 0x00000003; f128:i128 1288490189112884901891
dcl_literal l19, 0x00000004, 0x00000004, 0x00000004, 0x00000004; f128:i128 1717986918817179869188
dcl_literal l27, 0x00000005, 0x00000005, 0x00000005, 0x00000005; f128:i128 2147483648521474836485
dcl_literal l12, 0x00000006, 0x00000006, 0x00000006, 0x00000006; f128:i128 2576980378225769803782
dcl_literal l14, 0x00000010, 0x00000010, 0x00000010, 0x00000010; f128:i128 6871947675268719476752
dcl_literal l21, 0x00000020, 0x00000020, 0x00000020, 0x00000020; f128:i128 137438953504137438953504
dcl_literal l32, 0x00000024, 0x00000024, 0x00000024, 0x00000024; f128:i128 154618822692154618822692
dcl_literal l20, 0x00000030, 0x00000030, 0x00000030, 0x00000030; f128:i128 206158430256206158430256
dcl_literal l23, 0x00000040, 0x00000040, 0x00000040, 0x00000040; f128:i128 274877907008274877907008
dcl_literal l22, 0x00000050, 0x00000050, 0x00000050, 0x00000050; f128:i128 343597383760343597383760
dcl_literal l26, 0x00000060, 0x00000060, 0x00000060, 0x00000060; f128:i128 412316860512412316860512
dcl_literal l25, 0x00000070, 0x00000070, 0x00000070, 0x00000070; f128:i128 481036337264481036337264
dcl_literal l11, 0x00000080, 0x00000080, 0x00000080, 0x00000080; f128:i128 549755814016549755814016
dcl_literal l30, 0x2F800000, 0x2F800000, 0x2F800000, 0x2F800000; f128:i128 34227357175984947203422735717598494720
dcl_literal l15, 0x3F800000, 0x3F800000, 0x3F800000, 0x3F800000; f128:i128 45756572224737771524575657222473777152
dcl_literal l29, 0x6F800000, 0x6F800000, 0x6F800000, 0x6F800000; f128:i128 80344217370996244488034421737099624448
dcl_literal l28, 0x7FFFFFFF, 0x7FFFFFFF, 0x7FFFFFFF, 0x7FFFFFFF; f128:i128 92233720347072921599223372034707292159
dcl_literal l33, 0xFFFFFF80, 0xFFFFFF80, 0xFFFFFF80, 0xFFFFFF80; f128:i128 1844674352824870489618446743528248704896
dcl_literal l13, 0xFFFFFF90, 0xFFFFFF90, 0xFFFFFF90, 0xFFFFFF90; f128:i128 1844674359696818164818446743596968181648
dcl_literal l31, 0xFFFFFFFE, 0xFFFFFFFE, 0xFFFFFFFE, 0xFFFFFFFE; f128:i128 1844674406941458431818446744069414584318
	iadd x0[0], x0[0], l11
	mov r34.x___, in0.y
	mov r51.x___, in0.x
	mov r33, x0[1].xyz0
	mov r35.x___, r33.x000
	ishl r33.x___, r35.x, l12
	iadd r33.x___, r34.x, r33.x
	uav_raw_load_id(13) r37, r33.x
	iadd r47.x___, x0[0], l13
	iadd r36.x___, r47.x, l14
	mov r33, l15
	iadd r33, r33.x0zw, l16.0x00
	iadd r33, r33.xy0w, l16.00x0
	iadd r33, r33.xyz0, l16.000x
	uav_raw_store_id(8) mem0, r36.x, r33
	uav_raw_store_id(8) mem0, r47.x, r37
	ishl r50.x___, r35.x, l17
	ior r54.x___, r50.x, l18
	ishl r33.x___, r54.x, l19
	iadd r33.x___, r34.x, r33.x
	uav_raw_load_id(13) r36, r33.x
	iadd r35.x___, r47.x, l20
	mov r37, l16
	iadd r33, r37.x0zw, l15.0x00
	uav_raw_store_id(8) mem0, r35.x, r33
	iadd r48.x___, r47.x, l21
	uav_raw_store_id(8) mem0, r48.x, r36
	ior r53.x___, r50.x, l17
	ishl r33.x___, r53.x, l19
	iadd r33.x___, r34.x, r33.x
	uav_raw_load_id(13) r36, r33.x
	iadd r35.x___, r47.x, l22
	iadd r33, r37.xy0w, l15.00x0
	uav_raw_store_id(8) mem0, r35.x, r33
	iadd r33.x___, r47.x, l23
	uav_raw_store_id(8) mem0, r33.x, r36
	ior r52.x___, r50.x, l24
	ishl r33.x___, r52.x, l19
	iadd r33.x___, r34.x, r33.x
	uav_raw_load_id(13) r35, r33.x
	iadd r34.x___, r47.x, l25
	iadd r33, r37.xyz0, l15.000x
	uav_raw_store_id(8) mem0, r34.x, r33
	iadd r33.x___, r47.x, l26
	uav_raw_store_id(8) mem0, r33.x, r35
	mov r46.x___, l16
	mov r43.x___, l16
	whileloop
	iadd r49.x___, r43.x, l18
	ult r33.x___, l17, r43.x
	mov r36.x___, r43.x
	if_logicalz r33.x
	mov r35.x___, r48.x
	mov r34.x___, r49.x
	mov r36.x___, r43.x
	whileloop
	ishl r33.x___, r36.x, l27
	iadd r37.x___, r47.x, r33.x
	ishl r33.x___, r43.x, l17
	iadd r33.x___, r37.x, r33.x
	uav_raw_load_id(8) r33.x___, r33.x
	iand r37.x___, r33.x, l28
	uav_raw_load_id(8) r33.x___, r35.x
	iand r33.x___, r33.x, l28
	lt r33.x___, r37.x, r33.x
	cmov_logical r36.x___, r33.x, r34.x, r36.x
	iadd r35.x___, r35.x, l21
	iadd r34.x___, r34.x, l18
	ieq r33.x___, r34.x, l19
	break_logicalnz r33.x
	endloop
	endif
	ishl r33.x___, r43.x, l27
	iadd r44.x___, r47.x, r33.x
	uav_raw_load_id(8) r35, r44.x
	ishl r33.x___, r36.x, l27
	iadd r34.x___, r47.x, r33.x
	uav_raw_load_id(8) r33, r34.x
	uav_raw_store_id(8) mem0, r44.x, r33
	uav_raw_store_id(8) mem0, r34.x, r35
	iadd r45.x___, r44.x, l14
	uav_raw_load_id(8) r35, r45.x
	iadd r34.x___, r34.x, l14
	uav_raw_load_id(8) r33, r34.x
	uav_raw_store_id(8) mem0, r45.x, r33
	uav_raw_store_id(8) mem0, r34.x, r35
	ishl r33.x___, r43.x, l17
	iadd r33.x___, r44.x, r33.x
	uav_raw_load_id(8) r35.x___, r33.x
	abs r33.x___, r35.x
	lt r33.x___, l29, r33.x
	cmov_logical r34.x___, r33.x, l30, l15
	mul_ieee r33.x___, r35.x, r34.x
	div_zeroop(infinity) r33.x___, l15, r33.x
	mul_ieee r34.x___, r33.x, r34.x
	uav_raw_load_id(8) r35, r44.x
	mov r33.x___, r35.y000
	mul_ieee r36.x___, r34.x, r33.x
	mov r33.x___, r35.x000
	mul_ieee r33.x___, r34.x, r33.x
	mov r33, r33.x
	iadd r36, r33.x0zw, r36.0x00
	mov r33.x___, r35.z000
	mul_ieee r33.x___, r34.x, r33.x
	iadd r36, r36.xy0w, r33.00x0
	mov r33.x___, r35.w000
	mul_ieee r33.x___, r34.x, r33.x
	iadd r33, r36.xyz0, r33.000x
	uav_raw_store_id(8) mem0, r44.x, r33
	uav_raw_load_id(8) r35, r45.x
	mov r33.x___, r35.y000
	mul_ieee r36.x___, r34.x, r33.x
	mov r33.x___, r35.x000
	mul_ieee r33.x___, r34.x, r33.x
	mov r33, r33.x
	iadd r36, r33.x0zw, r36.0x00
	mov r33.x___, r35.z000
	mul_ieee r33.x___, r34.x, r33.x
	iadd r36, r36.xy0w, r33.00x0
	mov r33.x___, r35.w000
	mul_ieee r33.x___, r34.x, r33.x
	iadd r33, r36.xyz0, r33.000x
	uav_raw_store_id(8) mem0, r45.x, r33
	mov r38.x___, l16
	mov r39.x___, r43.x
	mov r37.x___, r47.x
	whileloop
	ieq r33.x___, r39.x, l16
	if_logicalz r33.x
	iadd r33.x___, r37.x, r46.x
	uav_raw_load_id(8) r34.x___, r33.x
	uav_raw_load_id(8) r36, r44.x
	mov r33.x___, r36.y000
	mul_ieee r40.x___, r34.x, r33.x
	uav_raw_load_id(8) r35, r37.x
	mov r33.x___, r35.y000
	sub r41.x___, r33.x, r40.x
	mov r33.x___, r36.x000
	mul_ieee r40.x___, r34.x, r33.x
	mov r33.x___, r35.x000
	sub r33.x___, r33.x, r40.x
	mov r33, r33.x
	iadd r41, r33.x0zw, r41.0x00
	mov r33.x___, r36.z000
	mul_ieee r40.x___, r34.x, r33.x
	mov r33.x___, r35.z000
	sub r33.x___, r33.x, r40.x
	iadd r40, r41.xy0w, r33.00x0
	mov r33.x___, r36.w000
	mul_ieee r36.x___, r34.x, r33.x
	mov r33.x___, r35.w000
	sub r33.x___, r33.x, r36.x
	iadd r33, r40.xyz0, r33.000x
	uav_raw_store_id(8) mem0, r37.x, r33
	uav_raw_load_id(8) r36, r45.x
	mov r33.x___, r36.y000
	mul_ieee r40.x___, r34.x, r33.x
	iadd r42.x___, r37.x, l14
	uav_raw_load_id(8) r35, r42.x
	mov r33.x___, r35.y000
	sub r41.x___, r33.x, r40.x
	mov r33.x___, r36.x000
	mul_ieee r40.x___, r34.x, r33.x
	mov r33.x___, r35.x000
	sub r33.x___, r33.x, r40.x
	mov r33, r33.x
	iadd r41, r33.x0zw, r41.0x00
	mov r33.x___, r36.z000
	mul_ieee r40.x___, r34.x, r33.x
	mov r33.x___, r35.z000
	sub r33.x___, r33.x, r40.x
	iadd r40, r41.xy0w, r33.00x0
	mov r33.x___, r36.w000
	mul_ieee r34.x___, r34.x, r33.x
	mov r33.x___, r35.w000
	sub r33.x___, r33.x, r34.x
	iadd r33, r40.xyz0, r33.000x
	uav_raw_store_id(8) mem0, r42.x, r33
	endif
	ior r33.x___, r38.x, l18
	ieq r33.x___, r33.x, r43.x
	if_logicalz r33.x
	iadd r33.x___, r37.x, r46.x
	iadd r33.x___, r33.x, l21
	uav_raw_load_id(8) r34.x___, r33.x
	uav_raw_load_id(8) r36, r44.x
	mov r33.x___, r36.y000
	mul_ieee r40.x___, r34.x, r33.x
	iadd r42.x___, r37.x, l21
	uav_raw_load_id(8) r35, r42.x
	mov r33.x___, r35.y000
	sub r41.x___, r33.x, r40.x
	mov r33.x___, r36.x000
	mul_ieee r40.x___, r34.x, r33.x
	mov r33.x___, r35.x000
	sub r33.x___, r33.x, r40.x
	mov r33, r33.x
	iadd r41, r33.x0zw, r41.0x00
	mov r33.x___, r36.z000
	mul_ieee r40.x___, r34.x, r33.x
	mov r33.x___, r35.z000
	sub r33.x___, r33.x, r40.x
	iadd r40, r41.xy0w, r33.00x0
	mov r33.x___, r36.w000
	mul_ieee r36.x___, r34.x, r33.x
	mov r33.x___, r35.w000
	sub r33.x___, r33.x, r36.x
	iadd r33, r40.xyz0, r33.000x
	uav_raw_store_id(8) mem0, r42.x, r33
	uav_raw_load_id(8) r36, r45.x
	mov r33.x___, r36.y000
	mul_ieee r40.x___, r34.x, r33.x
	iadd r42.x___, r37.x, l20
	uav_raw_load_id(8) r35, r42.x
	mov r33.x___, r35.y000
	sub r41.x___, r33.x, r40.x
	mov r33.x___, r36.x000
	mul_ieee r40.x___, r34.x, r33.x
	mov r33.x___, r35.x000
	sub r33.x___, r33.x, r40.x
	mov r33, r33.x
	iadd r41, r33.x0zw, r41.0x00
	mov r33.x___, r36.z000
	mul_ieee r40.x___, r34.x, r33.x
	mov r33.x___, r35.z000
	sub r33.x___, r33.x, r40.x
	iadd r40, r41.xy0w, r33.00x0
	mov r33.x___, r36.w000
	mul_ieee r34.x___, r34.x, r33.x
	mov r33.x___, r35.w000
	sub r33.x___, r33.x, r34.x
	iadd r33, r40.xyz0, r33.000x
	uav_raw_store_id(8) mem0, r42.x, r33
	endif
	iadd r39.x___, r39.x, l31
	iadd r37.x___, r37.x, l23
	iadd r38.x___, r38.x, l17
	ieq r33.x___, r38.x, l19
	break_logicalnz r33.x
	endloop
	iadd r46.x___, r46.x, l19
	iadd r48.x___, r48.x, l32
	ine r33.x___, r49.x, l19
	mov r43.x___, r49.x
	break_logicalz r33.x
	endloop
	ishl r33.x___, r50.x, l19
	iadd r35.x___, r51.x, r33.x
	iadd r34.x___, x0[0], l13
	iadd r33.x___, r34.x, l14
	uav_raw_load_id(8) r33, r33.x
	uav_raw_store_id(12) mem0, r35.x, r33
	ishl r33.x___, r54.x, l19
	iadd r35.x___, r51.x, r33.x
	iadd r33.x___, r34.x, l20
	uav_raw_load_id(8) r33, r33.x
	uav_raw_store_id(12) mem0, r35.x, r33
	ishl r33.x___, r53.x, l19
	iadd r35.x___, r51.x, r33.x
	iadd r33.x___, r34.x, l22
	uav_raw_load_id(8) r33, r33.x
	uav_raw_store_id(12) mem0, r35.x, r33
	ishl r33.x___, r52.x, l19
	iadd r35.x___, r51.x, r33.x
	iadd r33.x___, r34.x, l25
	uav_raw_load_id(8) r33, r33.x
	uav_raw_store_id(12) mem0, r35.x, r33
	iadd x0[0], x0[0], l33
	ret
mend ; inverse
;ARGSTART:inverse
;uniqueid:1027
;ARGEND:inverse
;DEBUGSTART

;DEBUGEND
func 1026 ; __OpenCL_inverse_stub
dcl_typeless_uav_id(8)_stride(4)_length(144)_access(private)
	mov r33, cb1[0]
	mov r34.x___, r33.x000
	mov r33, cb1[1]
	mov r33.x___, r33.x000
	mov r1.x___, r34.x
	mov r1._y__, r33.x
	mcall(1027) (), (r1) ; inverse
	ret
ret
endfunc ; __OpenCL_inverse_stub
;ARGSTART:__OpenCL_inverse_stub
;uniqueid:1026
;memory:uavprivate:0
;function:1:1027
;ARGEND:__OpenCL_inverse_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@llvm.argtypename.annotations.__OpenCL_inverse_kernel
.global@llvm.argtypeconst.annotations.__OpenCL_inverse_kernel
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
;DEBUGEND

end
