mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 64 -l 64 i32[64]:0 i32[16]:1
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_hash_kernel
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
call 1027 ; __OpenCL_hash_stub
ret
endfunc ; __OpenCL_hash_kernel
;ARGSTART:__OpenCL_hash_kernel
;version:3:1:111
;device:deverel
;uniqueid:1024
;memory:uavprivate:64
;memory:hwlocal:0
;memory:hwregion:0
;pointer:out:u32:1:1:0:uav:12:4:RW:0:1
;pointer:in:u32:1:1:16:uav:13:4:RO:0:1
;constarg:1:in
;function:1:1027
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:uint*
;reflection:1:uint*
;ARGEND:__OpenCL_hash_kernel
mdef(1028)_out(0)_in(1)_outline ; hash
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(13)_stride(4)_length(4)_access(read_only)
dcl_typeless_uav_id(8)_stride(4)_length(80)_access(private)
dcl_literal l18, 0x00000000, 0x00000000, 0x00000000, 0x00000000; f128:i128 00
dcl_literal l30, 0x00000001, 0x00000001, 0x00000001, 0x00000001; f128:i128 42949672974294967297
dcl_literal l26, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
dcl_literal l34, 0x00000003, 0x00000003, 0x00000003, 0x00000003; f128:i128 1288490189112884901891
dcl_literal l37, 0x00000006, 0x00000006, 0x00000006, 0x00000006; f128:i128 2576980378225769803782
dcl_literal l33, 0x00000007, 0x00000007, 0x00000007, 0x00000007; f128:i128 3006477107930064771079
dcl_literal l29, 0x0000000A, 0x0000000A, 0x0000000A, 0x0000000A; f128:i128 4294967297042949672970
dcl_literal l36, 0x0000000B, 0x0000000B, 0x0000000B, 0x0000000B; f128:i128 4724464026747244640267
dcl_literal l40, 0x0000000D, 0x0000000D, 0x0000000D, 0x0000000D; f128:i128 5583457486155834574861
dcl_literal l25, 0x0000000E, 0x0000000E, 0x0000000E, 0x0000000E; f128:i128 6012954215860129542158
dcl_literal l31, 0x0000000F, 0x0000000F, 0x0000000F, 0x0000000F; f128:i128 6442450945564424509455
dcl_literal l13, 0x00000010, 0x00000010, 0x00000010, 0x00000010; f128:i128 6871947675268719476752
dcl_literal l28, 0x00000011, 0x00000011, 0x00000011, 0x00000011; f128:i128 7301444404973014444049
dcl_literal l32, 0x00000012, 0x00000012, 0x00000012, 0x00000012; f128:i128 7730941134677309411346
dcl_literal l27, 0x00000013, 0x00000013, 0x00000013, 0x00000013; f128:i128 8160437864381604378643
dcl_literal l41, 0x00000016, 0x00000016, 0x00000016, 0x00000016; f128:i128 9448928053494489280534
dcl_literal l38, 0x00000019, 0x00000019, 0x00000019, 0x00000019; f128:i128 107374182425107374182425
dcl_literal l14, 0x00000020, 0x00000020, 0x00000020, 0x00000020; f128:i128 137438953504137438953504
dcl_literal l15, 0x00000030, 0x00000030, 0x00000030, 0x00000030; f128:i128 206158430256206158430256
dcl_literal l11, 0x00000040, 0x00000040, 0x00000040, 0x00000040; f128:i128 274877907008274877907008
dcl_literal l20, 0x3C6EF372, 0x3C6EF372, 0x3C6EF372, 0x3C6EF372; f128:i128 43546855616795738744354685561679573874
dcl_literal l39, 0x428A2F98, 0x428A2F98, 0x428A2F98, 0x428A2F98; f128:i128 47946970842872011764794697084287201176
dcl_literal l16, 0x510E527F, 0x510E527F, 0x510E527F, 0x510E527F; f128:i128 58406964735203293435840696473520329343
dcl_literal l22, 0x6A09E667, 0x6A09E667, 0x6A09E667, 0x6A09E667; f128:i128 76408915746458107917640891574645810791
dcl_literal l42, 0x85145F30, 0x85145F30, 0x85145F30, 0x85145F30; f128:i128 95893941685744023529589394168574402352
dcl_literal l17, 0x9B05688C, 0x9B05688C, 0x9B05688C, 0x9B05688C; f128:i128 1117044940386791642811170449403867916428
dcl_literal l19, 0xA54FF53A, 0xA54FF53A, 0xA54FF53A, 0xA54FF53A; f128:i128 1191200917164864031411912009171648640314
dcl_literal l21, 0xBB67AE85, 0xBB67AE85, 0xBB67AE85, 0xBB67AE85; f128:i128 1350395389709173926913503953897091739269
dcl_literal l24, 0xBD75D068, 0xBD75D068, 0xBD75D068, 0xBD75D068; f128:i128 1365204699371731773613652046993717317736
dcl_literal l23, 0xC79E8EC8, 0xC79E8EC8, 0xC79E8EC8, 0xC79E8EC8; f128:i128 1438409125286160352814384091252861603528
dcl_literal l43, 0xF5D741A0, 0xF5D741A0, 0xF5D741A0, 0xF5D741A0; f128:i128 1771469981886023312017714699818860233120
dcl_literal l44, 0xFFFFFFC0, 0xFFFFFFC0, 0xFFFFFFC0, 0xFFFFFFC0; f128:i128 1844674380312661190418446743803126611904
dcl_literal l12, 0xFFFFFFD0, 0xFFFFFFD0, 0xFFFFFFD0, 0xFFFFFFD0; f128:i128 1844674387184608865618446743871846088656
dcl_literal l35, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF; f128:i128 1844674407370955161518446744073709551615
	iadd x0[0], x0[0], l11
	mov r36.x___, in0.y
	mov r64.x___, in0.x
	mov r33, x0[1].xyz0
	mov r63.x___, r33.x000
	uav_raw_load_id(13) r34, r36.x
	mov r33.x___, r34.y000
	ixor r35.x___, r33.x, r63.x
	mov r33.x___, r34.x000
	ixor r33.x___, r33.x, r63.x
	mov r33, r33.x
	iadd r35, r33.x0zw, r35.0x00
	mov r33.x___, r34.z000
	ixor r33.x___, r33.x, r63.x
	iadd r35, r35.xy0w, r33.00x0
	mov r33.x___, r34.w000
	ixor r33.x___, r33.x, r63.x
	iadd r33, r35.xyz0, r33.000x
	iadd r62.x___, x0[0], l12
	uav_raw_store_id(8) mem0, r62.x, r33
	iadd r33.x___, r36.x, l13
	uav_raw_load_id(13) r34, r33.x
	mov r33.x___, r34.y000
	ixor r35.x___, r33.x, r63.x
	mov r33.x___, r34.x000
	ixor r33.x___, r33.x, r63.x
	mov r33, r33.x
	iadd r35, r33.x0zw, r35.0x00
	mov r33.x___, r34.z000
	ixor r33.x___, r33.x, r63.x
	iadd r35, r35.xy0w, r33.00x0
	mov r33.x___, r34.w000
	ixor r33.x___, r33.x, r63.x
	iadd r34, r35.xyz0, r33.000x
	iadd r33.x___, r62.x, l13
	uav_raw_store_id(8) mem0, r33.x, r34
	iadd r33.x___, r36.x, l14
	uav_raw_load_id(13) r34, r33.x
	mov r33.x___, r34.y000
	ixor r35.x___, r33.x, r63.x
	mov r33.x___, r34.x000
	ixor r33.x___, r33.x, r63.x
	mov r33, r33.x
	iadd r35, r33.x0zw, r35.0x00
	mov r33.x___, r34.z000
	ixor r33.x___, r33.x, r63.x
	iadd r35, r35.xy0w, r33.00x0
	mov r33.x___, r34.w000
	ixor r33.x___, r33.x, r63.x
	iadd r34, r35.xyz0, r33.000x
	iadd r33.x___, r62.x, l14
	uav_raw_store_id(8) mem0, r33.x, r34
	iadd r33.x___, r36.x, l15
	uav_raw_load_id(13) r34, r33.x
	mov r33.x___, r34.y000
	ixor r35.x___, r33.x, r63.x
	mov r33.x___, r34.x000
	ixor r33.x___, r33.x, r63.x
	mov r33, r33.x
	iadd r35, r33.x0zw, r35.0x00
	mov r33.x___, r34.z000
	ixor r33.x___, r33.x, r63.x
	iadd r35, r35.xy0w, r33.00x0
	mov r33.x___, r34.w000
	ixor r33.x___, r33.x, r63.x
	iadd r34, r35.xyz0, r33.000x
	iadd r33.x___, r62.x, l15
	uav_raw_store_id(8) mem0, r33.x, r34
	mov r35.x___, l16
	mov r37.x___, l17
	mov r38.x___, l18
	mov r59.x___, l19
	mov r44.x___, l20
	mov r33.x___, l21
	mov r36.x___, l22
	mov r60.x___, l23
	mov r40.x___, l24
	whileloop
	mov r42.x___, r35.x
	mov r56.x___, r37.x
	mov r58.x___, r59.x
	mov r53.x___, r44.x
	mov r59.x___, r33.x
	mov r44.x___, r36.x
	iadd r33.x___, r38.x, l25
	iand r33.x___, r33.x, l25
	ishl r33.x___, r33.x, l26
	iadd r33.x___, r62.x, r33.x
	uav_raw_load_id(8) r34.x___, r33.x
	bitalign r35.x___, r34.x, r34.x, l27
	bitalign r33.x___, r34.x, r34.x, l28
	ixor r35.x___, r33.x, r35.x
	ushr r33.x___, r34.x, l29
	ixor r51.x___, r35.x, r33.x
	iadd r33.x___, r38.x, l30
	iand r33.x___, r33.x, l31
	ishl r33.x___, r33.x, l26
	iadd r37.x___, r62.x, r33.x
	uav_raw_load_id(8) r43.x___, r37.x
	bitalign r34.x___, r43.x, r43.x, l32
	bitalign r33.x___, r43.x, r43.x, l33
	ixor r34.x___, r33.x, r34.x
	ushr r33.x___, r43.x, l34
	ixor r48.x___, r34.x, r33.x
	iand r33.x___, r38.x, l25
	ishl r33.x___, r33.x, l26
	iadd r34.x___, r62.x, r33.x
	uav_raw_load_id(8) r52.x___, r34.x
	iadd r33.x___, r48.x, r52.x
	iadd r61.x___, r33.x, r51.x
	uav_raw_store_id(8) mem0.x___, r34.x, r61.x
	iadd r33.x___, r38.x, l35
	iand r33.x___, r33.x, l31
	ishl r33.x___, r33.x, l26
	iadd r33.x___, r62.x, r33.x
	uav_raw_load_id(8) r34.x___, r33.x
	bitalign r35.x___, r34.x, r34.x, l27
	bitalign r33.x___, r34.x, r34.x, l28
	ixor r35.x___, r33.x, r35.x
	ushr r33.x___, r34.x, l29
	ixor r57.x___, r35.x, r33.x
	iadd r54.x___, r38.x, l26
	iand r33.x___, r54.x, l25
	ishl r33.x___, r33.x, l26
	iadd r33.x___, r62.x, r33.x
	uav_raw_load_id(8) r34.x___, r33.x
	bitalign r35.x___, r34.x, r34.x, l32
	bitalign r33.x___, r34.x, r34.x, l33
	ixor r35.x___, r33.x, r35.x
	ushr r33.x___, r34.x, l34
	ixor r55.x___, r35.x, r33.x
	iadd r33.x___, r55.x, r43.x
	iadd r36.x___, r33.x, r57.x
	uav_raw_store_id(8) mem0.x___, r37.x, r36.x
	iadd r33.x___, r58.x, r56.x
	iadd r35.x___, r33.x, r52.x
	bitalign r34.x___, r42.x, r42.x, l36
	bitalign r33.x___, r42.x, r42.x, l37
	ixor r34.x___, r33.x, r34.x
	bitalign r33.x___, r42.x, r42.x, l38
	ixor r45.x___, r34.x, r33.x
	iadd r33.x___, r35.x, r45.x
	iadd r33.x___, r33.x, r48.x
	iadd r33.x___, r33.x, r51.x
	bfi r39.x___, r42.x, r53.x, r58.x
	iadd r33.x___, r33.x, r39.x
	iadd r33.x___, r40.x, r33.x
	iadd r37.x___, r33.x, l39
	bitalign r34.x___, r37.x, r37.x, l36
	bitalign r33.x___, r37.x, r37.x, l37
	ixor r34.x___, r33.x, r34.x
	bitalign r33.x___, r37.x, r37.x, l38
	ixor r47.x___, r34.x, r33.x
	iadd r34.x___, r47.x, r42.x
	ior r33.x___, r38.x, l30
	imul r33.x___, r33.x, l39
	iadd r33.x___, r34.x, r33.x
	bfi r49.x___, r37.x, r59.x, r53.x
	iadd r33.x___, r33.x, r49.x
	iadd r50.x___, r33.x, r36.x
	iadd r33.x___, r56.x, r44.x
	iadd r33.x___, r33.x, r52.x
	iadd r35.x___, r33.x, r45.x
	bitalign r34.x___, r44.x, r44.x, l40
	bitalign r33.x___, r44.x, r44.x, l26
	ixor r34.x___, r33.x, r34.x
	bitalign r33.x___, r44.x, r44.x, l41
	ixor r41.x___, r34.x, r33.x
	iadd r35.x___, r35.x, r41.x
	iadd r33.x___, r35.x, r48.x
	iadd r33.x___, r33.x, r51.x
	iadd r33.x___, r33.x, r39.x
	iadd r33.x___, r40.x, r33.x
	iadd r34.x___, r33.x, l39
	bitalign r36.x___, r34.x, r34.x, l40
	bitalign r33.x___, r34.x, r34.x, l26
	ixor r36.x___, r33.x, r36.x
	bitalign r33.x___, r34.x, r34.x, l41
	ixor r46.x___, r36.x, r33.x
	iadd r33.x___, r35.x, r46.x
	iadd r33.x___, r33.x, r48.x
	iadd r33.x___, r33.x, r51.x
	iadd r33.x___, r33.x, r39.x
	iadd r33.x___, r40.x, r33.x
	iadd r33.x___, r33.x, r50.x
	iadd r36.x___, r33.x, l39
	iadd r33.x___, r53.x, r42.x
	iadd r33.x___, r33.x, r43.x
	iadd r33.x___, r33.x, r47.x
	iadd r33.x___, r33.x, r55.x
	iadd r33.x___, r33.x, r57.x
	iadd r33.x___, r33.x, r49.x
	iadd r33.x___, r40.x, r33.x
	iadd r35.x___, r33.x, l42
	iadd r34.x___, r45.x, r56.x
	imul r33.x___, r38.x, l39
	iadd r33.x___, r34.x, r33.x
	iadd r33.x___, r33.x, r39.x
	iadd r34.x___, r33.x, r61.x
	iadd r33.x___, r41.x, r44.x
	iadd r33.x___, r33.x, r34.x
	iadd r40.x___, r40.x, l42
	iadd r60.x___, r60.x, l43
	ieq r34.x___, r54.x, l11
	mov r38.x___, r54.x
	break_logicalnz r34.x
	endloop
	ixor r34.x___, r44.x, r59.x
	iadd r33.x___, r53.x, r42.x
	iadd r33.x___, r33.x, r43.x
	iadd r33.x___, r33.x, r47.x
	iadd r33.x___, r33.x, r55.x
	iadd r33.x___, r33.x, r57.x
	iadd r33.x___, r33.x, r49.x
	iadd r33.x___, r33.x, r40.x
	ixor r34.x___, r34.x, r33.x
	iadd r33.x___, r58.x, r56.x
	iadd r33.x___, r33.x, r52.x
	iadd r33.x___, r33.x, r45.x
	iadd r33.x___, r33.x, r48.x
	iadd r33.x___, r33.x, r51.x
	iadd r33.x___, r33.x, r39.x
	iadd r33.x___, r33.x, r40.x
	iadd r33.x___, r33.x, l24
	ixor r35.x___, r34.x, r33.x
	iadd r34.x___, r56.x, r44.x
	iadd r33.x___, r34.x, r52.x
	iadd r33.x___, r33.x, r45.x
	iadd r33.x___, r33.x, r41.x
	iadd r33.x___, r33.x, r48.x
	iadd r33.x___, r33.x, r51.x
	iadd r33.x___, r33.x, r39.x
	iadd r33.x___, r33.x, r40.x
	iadd r33.x___, r33.x, l24
	ixor r35.x___, r35.x, r33.x
	iadd r33.x___, r34.x, r42.x
	iadd r33.x___, r33.x, r52.x
	iadd r33.x___, r33.x, r43.x
	iadd r33.x___, r33.x, r45.x
	iadd r33.x___, r33.x, r41.x
	iadd r33.x___, r33.x, r47.x
	iadd r33.x___, r33.x, r46.x
	iadd r33.x___, r33.x, r48.x
	iadd r33.x___, r33.x, r51.x
	iadd r33.x___, r33.x, r55.x
	iadd r33.x___, r33.x, r57.x
	iadd r33.x___, r33.x, r39.x
	iadd r34.x___, r33.x, r49.x
	inegate r33.x___, r60.x
	iadd r33.x___, r34.x, r33.x
	ixor r34.x___, r35.x, r33.x
	ishl r33.x___, r63.x, l26
	iadd r33.x___, r64.x, r33.x
	uav_raw_store_id(12) mem0.x___, r33.x, r34.x
	iadd x0[0], x0[0], l44
	ret
mend ; hash
;ARGSTART:hash
;uniqueid:1028
;ARGEND:hash
;DEBUGSTART

;DEBUGEND
func 1027 ; __OpenCL_hash_stub
dcl_typeless_uav_id(8)_stride(4)_length(80)_access(private)
	mov r33, cb1[0]
	mov r34.x___, r33.x000
	mov r33, cb1[1]
	mov r33.x___, r33.x000
	mov r1.x___, r34.x
	mov r1._y__, r33.x
	mcall(1028) (), (r1) ; hash
	ret
ret
endfunc ; __OpenCL_hash_stub
;ARGSTART:__OpenCL_hash_stub
;uniqueid:1027
;memory:uavprivate:0
;function:1:1028
;ARGEND:__OpenCL_hash_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@.str.3
.global@.str.4
.global@.str.5
.global@llvm.readonlypointer.annotations.__OpenCL_hash_kernel
.global@llvm.restrictpointer.annotations.__OpenCL_hash_kernel
.global@llvm.argtypename.annotations.__OpenCL_hash_kernel
.global@llvm.argtypeconst.annotations.__OpenCL_hash_kernel
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
;DEBUGEND

end
