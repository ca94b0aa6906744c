mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 64 -l 64 f32[64]:0 f32[64]:1
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
mdef(1027)_out(0)_in(1)_outline ; reduceLarge
dcl_typeless_uav_id(10)_stride(4)_length(4)_access(read_only)
dcl_literal l19, 0x00000000, 0x00000000, 0x00000000, 0x00000000; f128:i128 00
dcl_literal l17, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
dcl_literal l43, 0x00000004, 0x00000004, 0x00000004, 0x00000004; f128:i128 1717986918817179869188
dcl_literal l16, 0x00000005, 0x00000005, 0x00000005, 0x00000005; f128:i128 2147483648521474836485
dcl_literal l11, 0x00000008, 0x00000008, 0x00000008, 0x00000008; f128:i128 3435973837634359738376
dcl_literal l15, 0x0000000B, 0x0000000B, 0x0000000B, 0x0000000B; f128:i128 4724464026747244640267
dcl_literal l33, 0x00000016, 0x00000016, 0x00000016, 0x00000016; f128:i128 9448928053494489280534
dcl_literal l12, 0x00000017, 0x00000017, 0x00000017, 0x00000017; f128:i128 9878424783198784247831
dcl_literal l21, 0x00000020, 0x00000020, 0x00000020, 0x00000020; f128:i128 137438953504137438953504
dcl_literal l31, 0x0000002A, 0x0000002A, 0x0000002A, 0x0000002A; f128:i128 180388626474180388626474
dcl_literal l29, 0x0000003E, 0x0000003E, 0x0000003E, 0x0000003E; f128:i128 266287972414266287972414
dcl_literal l22, 0x0000003F, 0x0000003F, 0x0000003F, 0x0000003F; f128:i128 270582939711270582939711
dcl_literal l20, 0x000000C0, 0x000000C0, 0x000000C0, 0x000000C0; f128:i128 824633721024824633721024
dcl_literal l18, 0x000000C4, 0x000000C4, 0x000000C4, 0x000000C4; f128:i128 841813590212841813590212
dcl_literal l24, 0x000000C8, 0x000000C8, 0x000000C8, 0x000000C8; f128:i128 858993459400858993459400
dcl_literal l27, 0x000000CC, 0x000000CC, 0x000000CC, 0x000000CC; f128:i128 876173328588876173328588
dcl_literal l14, 0x0000F800, 0x0000F800, 0x0000F800, 0x0000F800; f128:i128 272678883751936272678883751936
dcl_literal l34, 0x000FFFFF, 0x000FFFFF, 0x000FFFFF, 0x000FFFFF; f128:i128 45035953334517754503595333451775
dcl_literal l36, 0x003FFFFF, 0x003FFFFF, 0x003FFFFF, 0x003FFFFF; f128:i128 1801439421870899118014394218708991
dcl_literal l25, 0x007FFFFF, 0x007FFFFF, 0x007FFFFF, 0x007FFFFF; f128:i128 3602879273238527936028792732385279
dcl_literal l26, 0x00800000, 0x00800000, 0x00800000, 0x00800000; f128:i128 3602879702735257636028797027352576
dcl_literal l28, 0x00000000, 0x20000000, 0x00000000, 0x20000000; f128:i128 23058430092136939522305843009213693952
dcl_literal l37, 0x20800000, 0x20800000, 0x20800000, 0x20800000; f128:i128 23418718067779174402341871806777917440
dcl_literal l35, 0x2B800000, 0x2B800000, 0x2B800000, 0x2B800000; f128:i128 31345053413796741123134505341379674112
dcl_literal l32, 0x35800000, 0x35800000, 0x35800000, 0x35800000; f128:i128 38550812819267256323855081281926725632
dcl_literal l41, 0x39FDB000, 0x39FDB000, 0x39FDB000, 0x39FDB000; f128:i128 41786895442891038724178689544289103872
dcl_literal l40, 0x3FC90000, 0x3FC90000, 0x3FC90000, 0x3FC90000; f128:i128 45962048957784391684596204895778439168
dcl_literal l38, 0x3FC90FDB, 0x3FC90FDB, 0x3FC90FDB, 0x3FC90FDB; f128:i128 45962223290506976914596222329050697691
dcl_literal l42, 0xB33BBD2E, 0xB33BBD2E, 0xB33BBD2E, 0xB33BBD2E; f128:i128 1291512436468821124612915124364688211246
dcl_literal l30, 0x00000000, 0xC0000000, 0x00000000, 0xC0000000; f128:i128 1383505805528216371213835058055282163712
dcl_literal l39, 0xFFFFF000, 0xFFFFF000, 0xFFFFF000, 0xFFFFF000; f128:i128 1844672648581847040018446726485818470400
dcl_literal l13, 0xFFFFFF88, 0xFFFFFF88, 0xFFFFFF88, 0xFFFFFF88; f128:i128 1844674356260844327218446743562608443272
dcl_literal l23, 0x00000000, 0xFFFFFFFF, 0x00000000, 0xFFFFFFFF; f128:i128 1844674406941458432018446744069414584320
	mov r41.x___, in0.z
	mov r39.x___, in0.y
	mov r43.x___, in0.x
	ubit_extract r33.x___, l11, l12, r39.x
	iadd r35.x___, r33.x, l13
	iand r33.x___, r35.x, l14
	ushr r33.x___, r33.x, l15
	iadd r36.x___, r35.x, r33.x
	ishr r33.x___, r36.x, l16
	ishl r34.x___, r33.x, l17
	mov r33.x___, x0[6]
	iadd r34.x___, r33.x, r34.x
	iadd r33.x___, r34.x, l18
	uav_raw_load_id(10) r33.x___, r33.x
	mov r40.x___, l19
	iadd r38.xy__, r33.x000, r40.0x00
	iadd r33.x___, r34.x, l20
	uav_raw_load_id(10) r33.x___, r33.x
	iadd r33.xy__, r33.x000, r33.0x00
	i64shl r33.xy__, r33.xyxy, l21
	ior r37.xy__, r33.xyxy, r38.xyxy
	iand r33.x___, r36.x, l21
	inegate r33.x___, r33.x
	iadd r33.x___, r35.x, r33.x
	iand r35.x___, r33.x, l22
	i64shl r33.xy__, r37.xyxy, r35.x
	iand r36.xy__, r33.xyxy, l23
	iadd r33.x___, r34.x, l24
	uav_raw_load_id(10) r33.x___, r33.x
	iadd r37.xy__, r33.x000, r40.0x00
	i64shl r33.xy__, r38.xyxy, l21
	ior r33.xy__, r33.xyxy, r37.xyxy
	i64shl r33.xy__, r33.xyxy, r35.x
	u64shr r33.xy__, r33.xyxy, l21
	ior r38.xy__, r33.xyxy, r36.xyxy
	iand r33.x___, r39.x, l25
	ior r33.x___, r33.x, l26
	iadd r36.xy__, r33.x000, r40.0x00
	i64mul r38.xy__, r38.xyxy, r36.xyxy
	iadd r33.x___, r34.x, l27
	uav_raw_load_id(10) r33.x___, r33.x
	iadd r34.xy__, r33.x000, r40.0x00
	i64shl r33.xy__, r37.xyxy, l21
	ior r33.xy__, r33.xyxy, r34.xyxy
	i64shl r33.xy__, r33.xyxy, r35.x
	u64shr r33.xy__, r33.xyxy, l21
	i64mul r33.xy__, r33.xyxy, r36.xyxy
	u64shr r33.xy__, r33.xyxy, l21
	i64add r35.xy__, r33.xyxy, r38.xyxy
	i64add r34.xy__, r35.xyxy, l28
	u64shr r33.xy__, r34.xyxy, l29
	mov r33.x___, r33.x000
	inegate r36.x___, r33.x
	lt r42.x___, r39.x, l19
	cmov_logical r33.x___, r42.x, r36.x, r33.x
	uav_raw_store_id(8) mem0.x___, r41.x, r33.x
	iand r33.xy__, r34.xyxy, l30
	i64sub r35.xy__, r35.xyxy, r33.xyxy
	i64shr r33.xy__, r35.xyxy, l31
	mov r33.x___, r33.x000
	itof r33.x___, r33.x
	mul_ieee r36.x___, r33.x, l32
	u64shr r33.xy__, r35.xyxy, l33
	mov r33.x___, r33.x000
	iand r33.x___, r33.x, l34
	itof r33.x___, r33.x
	mul_ieee r38.x___, r33.x, l35
	add r34.x___, r36.x, r38.x
	mov r33.x___, r35.x000
	iand r33.x___, r33.x, l36
	itof r33.x___, r33.x
	mul_ieee r35.x___, r33.x, l37
	add r37.x___, r35.x, r34.x
	sub r33.x___, r37.x, r34.x
	sub r35.x___, r35.x, r33.x
	sub r33.x___, r37.x, r33.x
	sub r33.x___, r34.x, r33.x
	add r39.x___, r35.x, r33.x
	sub r35.x___, r34.x, r36.x
	sub r33.x___, r34.x, r35.x
	sub r34.x___, r36.x, r33.x
	sub r33.x___, r38.x, r35.x
	add r33.x___, r33.x, r34.x
	add r33.x___, r33.x, l19
	add r40.x___, r33.x, r39.x
	add r34.x___, r37.x, r40.x
	mul_ieee r38.x___, r34.x, l38
	iand r35.x___, r34.x, l39
	mul_ieee r33.x___, r35.x, l40
	sub r41.x___, r33.x, r38.x
	sub r36.x___, r34.x, r35.x
	mul_ieee r39.x___, r36.x, l40
	mul_ieee r33.x___, r35.x, l41
	add r33.x___, r33.x, r39.x
	add r35.x___, r41.x, r33.x
	mul_ieee r33.x___, r36.x, l41
	add r35.x___, r33.x, r35.x
	sub r33.x___, r34.x, r37.x
	sub r33.x___, r40.x, r33.x
	mul_ieee r33.x___, r33.x, l38
	add r36.x___, r33.x, r35.x
	add r35.x___, r38.x, r36.x
	sub r33.x___, r35.x, r38.x
	sub r36.x___, r36.x, r33.x
	mul_ieee r33.x___, r34.x, l42
	add r36.x___, r36.x, r33.x
	add r34.x___, r35.x, r36.x
	mov r33.x___, r34.x_neg(xyzw)
	cmov_logical r33.x___, r42.x, r33.x, r34.x
	uav_raw_store_id(8) mem0.x___, r43.x, r33.x
	sub r33.x___, r34.x, r35.x
	sub r34.x___, r36.x, r33.x
	mov r33.x___, r34.x_neg(xyzw)
	cmov_logical r34.x___, r42.x, r33.x, r34.x
	iadd r33.x___, r43.x, l43
	uav_raw_store_id(8) mem0.x___, r33.x, r34.x
	ret
mend ; reduceLarge
;ARGSTART:reduceLarge
;uniqueid:1027
;memory:uavprivate:0
;memory:datareqd
;ARGEND:reduceLarge
;DEBUGSTART

;DEBUGEND
func 1024 ; __OpenCL_curves_kernel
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
call 1029 ; __OpenCL_curves_stub
ret
endfunc ; __OpenCL_curves_kernel
;ARGSTART:__OpenCL_curves_kernel
;version:3:1:111
;device:deverel
;uniqueid:1024
;memory:uavprivate:16
;memory:hwlocal:0
;memory:hwregion:0
;pointer:out:float:1:1:0:uav:12:4:RW:0:1
;pointer:in:float:1:1:16:uav:13:4:RO:0:1
;constarg:1:in
;memory:datareqd
;function:1:1029
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:float*
;reflection:1:float*
;ARGEND:__OpenCL_curves_kernel
mdef(1030)_out(0)_in(1)_outline ; curves
dcl_typeless_uav_id(10)_stride(4)_length(4)_access(read_only)
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(13)_stride(4)_length(4)_access(read_only)
dcl_typeless_uav_id(8)_stride(4)_length(32)_access(private)
dcl_literal l53, 0x00000000, 0x00000000, 0x00000000, 0x00000000; f128:i128 00
dcl_literal l62, 0x00000001, 0x00000001, 0x00000001, 0x00000001; f128:i128 42949672974294967297
dcl_literal l45, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
dcl_literal l78, 0x00000004, 0x00000004, 0x00000004, 0x00000004; f128:i128 1717986918817179869188
dcl_literal l72, 0x00000008, 0x00000008, 0x00000008, 0x00000008; f128:i128 3435973837634359738376
dcl_literal l89, 0x0000000C, 0x0000000C, 0x0000000C, 0x0000000C; f128:i128 5153960756451539607564
dcl_literal l44, 0x00000010, 0x00000010, 0x00000010, 0x00000010; f128:i128 6871947675268719476752
dcl_literal l88, 0x00000013, 0x00000013, 0x00000013, 0x00000013; f128:i128 8160437864381604378643
dcl_literal l63, 0x00000017, 0x00000017, 0x00000017, 0x00000017; f128:i128 9878424783198784247831
dcl_literal l61, 0x0000001F, 0x0000001F, 0x0000001F, 0x0000001F; f128:i128 133143986207133143986207
dcl_literal l84, 0x00800000, 0x00800000, 0x00800000, 0x00800000; f128:i128 3602879702735257636028797027352576
dcl_literal l95, 0x35BFBE8E, 0x35BFBE8E, 0x35BFBE8E, 0x35BFBE8E; f128:i128 38730237225583079823873023722558307982
dcl_literal l74, 0x3643BC84, 0x3643BC84, 0x3643BC84, 0x3643BC84; f128:i128 39101761775198362923910176177519836292
dcl_literal l80, 0x37CDE33E, 0x37CDE33E, 0x37CDE33E, 0x37CDE33E; f128:i128 40211198986754383984021119898675438398
dcl_literal l54, 0x39516CC1, 0x39516CC1, 0x39516CC1, 0x39516CC1; f128:i128 41302019104215809934130201910421580993
dcl_literal l101, 0x3A4CD000, 0x3A4CD000, 0x3A4CD000, 0x3A4CD000; f128:i128 42009612518265200644200961251826520064
dcl_literal l55, 0x3AB6983A, 0x3AB6983A, 0x3AB6983A, 0x3AB6983A; f128:i128 42307362758217298504230736275821729850
dcl_literal l56, 0x3C0887E1, 0x3C0887E1, 0x3C0887E1, 0x3C0887E1; f128:i128 43258568435339448014325856843533944801
dcl_literal l76, 0x3C0888CC, 0x3C0888CC, 0x3C0888CC, 0x3C0888CC; f128:i128 43258578528512595964325857852851259596
dcl_literal l57, 0x3D2AAA80, 0x3D2AAA80, 0x3D2AAA80, 0x3D2AAA80; f128:i128 44075226530941937924407522653094193792
dcl_literal l82, 0x3D2AAAAA, 0x3D2AAAAA, 0x3D2AAAAA, 0x3D2AAAAA; f128:i128 44075228334828202664407522833482820266
dcl_literal l58, 0x3E2AAAAB, 0x3E2AAAAB, 0x3E2AAAAB, 0x3E2AAAAB; f128:i128 44795804318324927154479580431832492715
dcl_literal l92, 0x3E4CEC70, 0x3E4CEC70, 0x3E4CEC70, 0x3E4CEC70; f128:i128 44892228954072628324489222895407262832
dcl_literal l94, 0x3EAAAAAA, 0x3EAAAAAA, 0x3EAAAAAA, 0x3EAAAAAA; f128:i128 45156092245648779944515609224564877994
dcl_literal l59, 0x3F000000, 0x3F000000, 0x3F000000, 0x3F000000; f128:i128 45396284254464245764539628425446424576
dcl_literal l67, 0x3F22F983, 0x3F22F983, 0x3F22F983, 0x3F22F983; f128:i128 45494729156929109794549472915692910979
dcl_literal l96, 0x3F317200, 0x3F317200, 0x3F317200, 0x3F317200; f128:i128 45535460436340536324553546043634053632
dcl_literal l60, 0x3F800000, 0x3F800000, 0x3F800000, 0x3F800000; f128:i128 45756572224737771524575657222473777152
dcl_literal l102, 0x3FB8AA3B, 0x3FB8AA3B, 0x3FB8AA3B, 0x3FB8AA3B; f128:i128 45916069915530798674591606991553079867
dcl_literal l100, 0x400CC000, 0x400CC000, 0x400CC000, 0x400CC000; f128:i128 46152748254550261764615274825455026176
dcl_literal l99, 0x400CCCCD, 0x400CCCCD, 0x400CCCCD, 0x400CCCCD; f128:i128 46152889000628584454615288900062858445
dcl_literal l65, 0x40400000, 0x40400000, 0x40400000, 0x40400000; f128:i128 46297004180148060164629700418014806016
dcl_literal l47, 0x42DC0000, 0x42DC0000, 0x42DC0000, 0x42DC0000; f128:i128 48177257025013022724817725702501302272
dcl_literal l66, 0x453B8000, 0x453B8000, 0x453B8000, 0x453B8000; f128:i128 49887217508928389124988721750892838912
dcl_literal l49, 0x4B400000, 0x4B400000, 0x4B400000, 0x4B400000; f128:i128 54223339526165626885422333952616562688
dcl_literal l97, 0x4B800000, 0x4B800000, 0x4B800000, 0x4B800000; f128:i128 54403483511302389765440348351130238976
dcl_literal l64, 0x7F800000, 0x7F800000, 0x7F800000, 0x7F800000; f128:i128 91873432419749068809187343241974906880
dcl_literal l73, 0x7FC00000, 0x7FC00000, 0x7FC00000, 0x7FC00000; f128:i128 92053576404885831689205357640488583168
dcl_literal l46, 0x7FFFFFFF, 0x7FFFFFFF, 0x7FFFFFFF, 0x7FFFFFFF; f128:i128 92233720347072921599223372034707292159
dcl_literal l70, 0xAC34611A, 0xAC34611A, 0xAC34611A, 0xAC34611A; f128:i128 1240864964049871695412408649640498716954
dcl_literal l71, 0xB3A22000, 0xB3A22000, 0xB3A22000, 0xB3A22000; f128:i128 1294394346640206233612943943466402062336
dcl_literal l50, 0xB4C00000, 0xB4C00000, 0xB4C00000, 0xB4C00000; f128:i128 1302441012538795622413024410125387956224
dcl_literal l52, 0xB5BFBE8E, 0xB5BFBE8E, 0xB5BFBE8E, 0xB5BFBE8E; f128:i128 1309639576156056743813096395761560567438
dcl_literal l75, 0xB950418A, 0xB950418A, 0xB950418A, 0xB950418A; f128:i128 1335324495922385754613353244959223857546
dcl_literal l69, 0xB9FDA000, 0xB9FDA000, 0xB9FDA000, 0xB9FDA000; f128:i128 1340204399110531481613402043991105314816
dcl_literal l81, 0xBAB6094E, 0xBAB6094E, 0xBAB6094E, 0xBAB6094E; f128:i128 1345395117056052667013453951170560526670
dcl_literal l91, 0xBE224A7F, 0xBE224A7F, 0xBE224A7F, 0xBE224A7F; f128:i128 1370059492892569049513700594928925690495
dcl_literal l77, 0xBE2AAAAB, 0xBE2AAAAB, 0xBE2AAAAB, 0xBE2AAAAB; f128:i128 1370295247083475217113702952470834752171
dcl_literal l93, 0xBE8000F7, 0xBE8000F7, 0xBE8000F7, 0xBE8000F7; f128:i128 1372697272827825381513726972728278253815
dcl_literal l79, 0xBF000000, 0xBF000000, 0xBF000000, 0xBF000000; f128:i128 1376300046444868403213763000464448684032
dcl_literal l51, 0xBF317200, 0xBF317200, 0xBF317200, 0xBF317200; f128:i128 1377691808263631308813776918082636313088
dcl_literal l90, 0xBF800000, 0xBF800000, 0xBF800000, 0xBF800000; f128:i128 1379902926147603660813799029261476036608
dcl_literal l48, 0xBFB8AA3B, 0xBFB8AA3B, 0xBFB8AA3B, 0xBFB8AA3B; f128:i128 1381497903055533932313814979030555339323
dcl_literal l68, 0xBFC90000, 0xBFC90000, 0xBFC90000, 0xBFC90000; f128:i128 1381957693478069862413819576934780698624
dcl_literal l86, 0xC0D00000, 0xC0D00000, 0xC0D00000, 0xC0D00000; f128:i128 1389360485367283712013893604853672837120
dcl_literal l83, 0xFF800000, 0xFF800000, 0xFF800000, 0xFF800000; f128:i128 1841071528097716633618410715280977166336
dcl_literal l87, 0xFFFFF000, 0xFFFFF000, 0xFFFFF000, 0xFFFFF000; f128:i128 1844672648581847040018446726485818470400
dcl_literal l98, 0xFFFFFFE8, 0xFFFFFFE8, 0xFFFFFFE8, 0xFFFFFFE8; f128:i128 1844674397492530378418446743974925303784
dcl_literal l103, 0xFFFFFFF0, 0xFFFFFFF0, 0xFFFFFFF0, 0xFFFFFFF0; f128:i128 1844674400928504216018446744009285042160
dcl_literal l85, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF; f128:i128 1844674407370955161518446744073709551615
	iadd x0[0], x0[0], l44
	mov r34.x___, in0.y
	mov r43.x___, in0.x
	mov r33, x0[1].xyz0
	mov r41.x___, r33.x000
	ishl r33.x___, r41.x, l45
	iadd r33.x___, r34.x, r33.x
	uav_raw_load_id(13) r38.x___, r33.x
	mov r34.x___, r38.x_neg(xyzw)
	iand r33.x___, r34.x, l46
	lt r33.x___, r33.x, l47
	if_logicalnz r33.x
	mul_ieee r33.x___, r38.x, l48
	add r33.x___, r33.x, l49
	iadd r37.x___, r33.x, l50
	itof r35.x___, r37.x
	mul_ieee r33.x___, r35.x, l51
	add r36.x___, r34.x, r33.x
	mul_ieee r33.x___, r35.x, l52
	add r35.x___, r33.x, l53
	add r34.x___, r36.x, r35.x
	sub r33.x___, r34.x, r36.x
	sub r36.x___, r35.x, r33.x
	mul_ieee r33.x___, r34.x, l54
	add r33.x___, r33.x, l55
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l56
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l57
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l58
	mul_ieee r33.x___, r34.x, r33.x
	add r35.x___, r33.x, l59
	mul_ieee r33.x___, r34.x, r34.x
	mul_ieee r33.x___, r33.x, r35.x
	add r33.x___, r36.x, r33.x
	add r33.x___, r34.x, r33.x
	add r35.x___, r33.x, l60
	ushr r33.x___, r37.x, l61
	iadd r33.x___, r37.x, r33.x
	ishr r34.x___, r33.x, l62
	ishl r33.x___, r34.x, l63
	iadd r33.x___, r33.x, l60
	mul_ieee r35.x___, r35.x, r33.x
	inegate r33.x___, r34.x
	iadd r33.x___, r37.x, r33.x
	ishl r33.x___, r33.x, l63
	iadd r33.x___, r33.x, l60
	mul_ieee r42.x___, r35.x, r33.x
	else
	lt r33.x___, r38.x, l53
	mov r42.x___, l64
	if_logicalz r33.x
	lt r33.x___, r34.x, l53
	cmov_logical r42.x___, r33.x, l53, r34.x
	endif
	endif
	iadd r34.x___, x0[0], l53
	mov r33.x___, l53
	uav_raw_store_id(8) mem0.x___, r34.x, r33.x
	mul_ieee r39.x___, r38.x, l65
	iand r33.x___, r39.x, l46
	lt r33.x___, r33.x, l66
	if_logicalnz r33.x
	mul_ieee r33.x___, r39.x, l67
	add r33.x___, r33.x, l49
	iadd r34.x___, r33.x, l50
	iadd r33.x___, x0[0], l53
	uav_raw_store_id(8) mem0.x___, r33.x, r34.x
	itof r35.x___, r34.x
	mul_ieee r33.x___, r35.x, l68
	add r36.x___, r39.x, r33.x
	mul_ieee r37.x___, r35.x, l69
	add r34.x___, r37.x, r36.x
	sub r33.x___, r34.x, r36.x
	sub r37.x___, r37.x, r33.x
	sub r33.x___, r34.x, r33.x
	sub r33.x___, r36.x, r33.x
	add r36.x___, r37.x, r33.x
	mul_ieee r33.x___, r35.x, l70
	add r37.x___, r36.x, r33.x
	mul_ieee r36.x___, r35.x, l71
	add r35.x___, r36.x, r34.x
	sub r33.x___, r35.x, r34.x
	sub r36.x___, r36.x, r33.x
	sub r33.x___, r35.x, r33.x
	sub r33.x___, r34.x, r33.x
	add r33.x___, r36.x, r33.x
	add r36.x___, r33.x, r37.x
	add r34.x___, r35.x, r36.x
	sub r33.x___, r34.x, r35.x
	sub r35.x___, r36.x, r33.x
	mov r33.xy__, r34.x
	iadd r34.xy__, r33.x000, r35.0x00
	iadd r33.x___, x0[0], l72
	uav_raw_store_id(8) mem0.xy__, r33.x, r34.xyxy
	else
	iand r33.x___, r39.x, l64
	ieq r33.x___, r33.x, l64
	if_logicalnz r33.x
	mov r33.xy__, l73
	iadd r34.xy__, r33.x000, l53.0x00
	iadd r33.x___, x0[0], l72
	uav_raw_store_id(8) mem0.xy__, r33.x, r34.xyxy
	else
	iadd r33.x___, x0[0], l72
	iadd r34.x___, x0[0], l53
	mov r1.x___, r33.x
	mov r1._y__, r39.x
	mov r1.__z_, r34.x
	mcall(1027) (), (r1) ; reduceLarge
	endif
	endif
	eq r33.x___, r39.x, l53
	if_logicalz r33.x
	iadd r33.x___, x0[0], l72
	uav_raw_load_id(8) r35.x___, r33.x
	mul_ieee r34.x___, r35.x, r35.x
	iadd r33.x___, x0[0], l53
	uav_raw_load_id(8) r36.x___, r33.x
	iand r33.x___, r36.x, l62
	ieq r33.x___, r33.x, l53
	if_logicalnz r33.x
	mul_ieee r37.x___, r35.x, r34.x
	mul_ieee r33.x___, r34.x, l74
	add r33.x___, r33.x, l75
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l76
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l77
	mul_ieee r39.x___, r37.x, r33.x
	iadd r33.x___, x0[0], l72
	ior r33.x___, r33.x, l78
	uav_raw_load_id(8) r37.x___, r33.x
	mul_ieee r33.x___, r34.x, l79
	add r33.x___, r33.x, l60
	mul_ieee r33.x___, r33.x, r37.x
	add r33.x___, r39.x, r33.x
	add r34.x___, r35.x, r33.x
	else
	iadd r33.x___, x0[0], l72
	ior r33.x___, r33.x, l78
	uav_raw_load_id(8) r33.x___, r33.x
	mul_ieee r37.x___, r35.x, r33.x
	mul_ieee r33.x___, r34.x, l80
	add r33.x___, r33.x, l81
	mul_ieee r33.x___, r34.x, r33.x
	add r35.x___, r33.x, l82
	mul_ieee r33.x___, r34.x, r34.x
	mul_ieee r33.x___, r33.x, r35.x
	sub r37.x___, r33.x, r37.x
	mul_ieee r34.x___, r34.x, l59
	sub r35.x___, l60, r34.x
	sub r33.x___, l60, r35.x
	sub r33.x___, r33.x, r34.x
	add r33.x___, r33.x, r37.x
	add r34.x___, r35.x, r33.x
	endif
	mov r35.x___, r34.x_neg(xyzw)
	iand r33.x___, r36.x, l45
	ieq r33.x___, r33.x, l53
	cmov_logical r39.x___, r33.x, r34.x, r35.x
	endif
	eq r33.x___, r38.x, l60
	mov r35.x___, l60
	if_logicalz r33.x
	ne r33.x___, r38.x, r38.x
	mov r35.x___, l73
	if_logicalz r33.x
	lt r34.x___, l83, r38.x
	lt r33.x___, r38.x, l53
	iand r33.x___, r33.x, r34.x
	mov r35.x___, l73
	if_logicalz r33.x
	iand r34.x___, r38.x, l46
	eq r33.x___, r34.x, l53
	mov r40.x___, l53
	mov r36.x___, l83
	if_logicalz r33.x
	eq r33.x___, r34.x, l64
	mov r40.x___, l53
	mov r36.x___, l64
	if_logicalz r33.x
	lt r33.x___, r34.x, l84
	ixor r33.x___, r33.x, l85
	if_logicalnz r33.x
	iadd r40.x___, r34.x, l86
	iand r33.x___, r40.x, l83
	inegate r33.x___, r33.x
	iadd r33.x___, r34.x, r33.x
	iand r34.x___, r33.x, l87
	sub r36.x___, r33.x, r34.x
	ubit_extract r33.x___, l78, l88, r40.x
	imul r35.x___, r33.x, l89
	mov r33.x___, x0[6]
	iadd r44.x___, r35.x, r33.x
	uav_raw_load_id(10) r46.xy__, r44.x
	mov r33.x___, r46.x000
	mul_ieee r37.x___, r36.x, r33.x
	mul_ieee r33.x___, r33.x, r34.x
	add r36.x___, r33.x, l90
	add r34.x___, r37.x, r36.x
	mul_ieee r45.x___, r34.x, r34.x
	mul_ieee r35.x___, r34.x, r45.x
	mul_ieee r33.x___, r34.x, l91
	add r33.x___, r33.x, l92
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l93
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l94
	mul_ieee r38.x___, r35.x, r33.x
	sub r35.x___, r34.x, r36.x
	sub r33.x___, r34.x, r35.x
	sub r36.x___, r36.x, r33.x
	sub r33.x___, r37.x, r35.x
	add r37.x___, r33.x, r36.x
	mul_ieee r33.x___, r34.x, r37.x
	sub r47.x___, r38.x, r33.x
	iand r35.x___, r34.x, l87
	mul_ieee r33.x___, r35.x, r35.x
	sub r38.x___, r33.x, r45.x
	sub r36.x___, r34.x, r35.x
	mul_ieee r33.x___, r36.x, r35.x
	add r33.x___, r33.x, r33.x
	add r35.x___, r38.x, r33.x
	mul_ieee r33.x___, r36.x, r36.x
	add r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r33.x, l79
	add r37.x___, r37.x, r33.x
	iadd r33.x___, r44.x, l72
	uav_raw_load_id(10) r35.x___, r33.x
	ishr r33.x___, r40.x, l63
	itof r36.x___, r33.x
	mul_ieee r33.x___, r36.x, l95
	add r33.x___, r33.x, r35.x
	add r33.x___, r33.x, r37.x
	add r44.x___, r47.x, r33.x
	mov r35.x___, r46.y000
	mov r33.xy__, r35.x
	iadd r40.xy__, r33.x000, r34.0x00
	mul_ieee r38.x___, r36.x, l96
	add r35.x___, r38.x, r35.x
	add r36.x___, r35.x, r34.x
	mov r33.xy__, r35.x
	iadd r37.xy__, r33.x000, r36.0x00
	mov r33.xy__, r38.x
	iadd r34.xy__, r33.x000, r35.0x00
	sub r33.xy__, r37.xyxy, r34.xyxy
	sub r35.xy__, r40.xyxy, r33.xyxy
	sub r33.xy__, r37.xyxy, r33.xyxy
	sub r33.xy__, r34.xyxy, r33.xyxy
	add r34.xy__, r35.xyxy, r33.xyxy
	mov r33.x___, r34.y000
	mov r33.xy__, r33.x
	add r33.xy__, r34.xyxy, r33.xyxy
	mov r33.x___, r33.x000
	add r38.x___, r33.x, r44.x
	mul_ieee r37.x___, r45.x, l79
	add r34.x___, r36.x, r37.x
	sub r35.x___, r34.x, r36.x
	sub r33.x___, r34.x, r35.x
	sub r36.x___, r36.x, r33.x
	sub r33.x___, r37.x, r35.x
	add r33.x___, r33.x, r36.x
	add r35.x___, r33.x, r38.x
	add r36.x___, r34.x, r35.x
	sub r33.x___, r36.x, r34.x
	sub r40.x___, r35.x, r33.x
	else
	mul_ieee r34.x___, r34.x, l97
	iadd r40.x___, r34.x, l86
	iand r33.x___, r40.x, l83
	inegate r33.x___, r33.x
	iadd r33.x___, r34.x, r33.x
	iand r34.x___, r33.x, l87
	sub r36.x___, r33.x, r34.x
	ubit_extract r33.x___, l78, l88, r40.x
	imul r35.x___, r33.x, l89
	mov r33.x___, x0[6]
	iadd r44.x___, r35.x, r33.x
	uav_raw_load_id(10) r46.xy__, r44.x
	mov r33.x___, r46.x000
	mul_ieee r37.x___, r36.x, r33.x
	mul_ieee r33.x___, r33.x, r34.x
	add r36.x___, r33.x, l90
	add r34.x___, r37.x, r36.x
	mul_ieee r45.x___, r34.x, r34.x
	mul_ieee r35.x___, r34.x, r45.x
	mul_ieee r33.x___, r34.x, l91
	add r33.x___, r33.x, l92
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l93
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l94
	mul_ieee r38.x___, r35.x, r33.x
	sub r35.x___, r34.x, r36.x
	sub r33.x___, r34.x, r35.x
	sub r36.x___, r36.x, r33.x
	sub r33.x___, r37.x, r35.x
	add r37.x___, r33.x, r36.x
	mul_ieee r33.x___, r34.x, r37.x
	sub r47.x___, r38.x, r33.x
	iand r35.x___, r34.x, l87
	mul_ieee r33.x___, r35.x, r35.x
	sub r38.x___, r33.x, r45.x
	sub r36.x___, r34.x, r35.x
	mul_ieee r33.x___, r36.x, r35.x
	add r33.x___, r33.x, r33.x
	add r35.x___, r38.x, r33.x
	mul_ieee r33.x___, r36.x, r36.x
	add r33.x___, r33.x, r35.x
	mul_ieee r33.x___, r33.x, l79
	add r37.x___, r37.x, r33.x
	iadd r33.x___, r44.x, l72
	uav_raw_load_id(10) r35.x___, r33.x
	ishr r33.x___, r40.x, l63
	iadd r33.x___, r33.x, l98
	itof r36.x___, r33.x
	mul_ieee r33.x___, r36.x, l95
	add r33.x___, r33.x, r35.x
	add r33.x___, r33.x, r37.x
	add r44.x___, r47.x, r33.x
	mov r35.x___, r46.y000
	mov r33.xy__, r35.x
	iadd r40.xy__, r33.x000, r34.0x00
	mul_ieee r38.x___, r36.x, l96
	add r35.x___, r38.x, r35.x
	add r36.x___, r35.x, r34.x
	mov r33.xy__, r35.x
	iadd r37.xy__, r33.x000, r36.0x00
	mov r33.xy__, r38.x
	iadd r34.xy__, r33.x000, r35.0x00
	sub r33.xy__, r37.xyxy, r34.xyxy
	sub r35.xy__, r40.xyxy, r33.xyxy
	sub r33.xy__, r37.xyxy, r33.xyxy
	sub r33.xy__, r34.xyxy, r33.xyxy
	add r34.xy__, r35.xyxy, r33.xyxy
	mov r33.x___, r34.y000
	mov r33.xy__, r33.x
	add r33.xy__, r34.xyxy, r33.xyxy
	mov r33.x___, r33.x000
	add r38.x___, r33.x, r44.x
	mul_ieee r37.x___, r45.x, l79
	add r34.x___, r36.x, r37.x
	sub r35.x___, r34.x, r36.x
	sub r33.x___, r34.x, r35.x
	sub r36.x___, r36.x, r33.x
	sub r33.x___, r37.x, r35.x
	add r33.x___, r33.x, r36.x
	add r35.x___, r33.x, r38.x
	add r36.x___, r34.x, r35.x
	sub r33.x___, r36.x, r34.x
	sub r40.x___, r35.x, r33.x
	endif
	endif
	endif
	mul_ieee r34.x___, r36.x, l99
	iand r33.x___, r34.x, l46
	lt r33.x___, r33.x, l47
	if_logicalnz r33.x
	iand r35.x___, r36.x, l87
	mul_ieee r33.x___, r35.x, l100
	sub r38.x___, r33.x, r34.x
	sub r36.x___, r36.x, r35.x
	mul_ieee r37.x___, r36.x, l100
	mul_ieee r33.x___, r35.x, l101
	add r33.x___, r33.x, r37.x
	add r35.x___, r38.x, r33.x
	mul_ieee r33.x___, r36.x, l101
	add r35.x___, r33.x, r35.x
	mul_ieee r33.x___, r40.x, l99
	add r35.x___, r33.x, r35.x
	add r36.x___, r34.x, r35.x
	iand r33.x___, r36.x, l46
	lt r33.x___, r33.x, l47
	if_logicalnz r33.x
	sub r33.x___, r36.x, r34.x
	sub r37.x___, r35.x, r33.x
	mul_ieee r33.x___, r36.x, l102
	add r33.x___, r33.x, l49
	iadd r35.x___, r33.x, l50
	itof r34.x___, r35.x
	mul_ieee r33.x___, r34.x, l52
	add r38.x___, r37.x, r33.x
	mul_ieee r33.x___, r34.x, l51
	add r36.x___, r36.x, r33.x
	add r34.x___, r36.x, r38.x
	mul_ieee r33.x___, r34.x, l54
	add r33.x___, r33.x, l55
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l56
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l57
	mul_ieee r33.x___, r34.x, r33.x
	add r33.x___, r33.x, l58
	mul_ieee r33.x___, r34.x, r33.x
	add r37.x___, r33.x, l59
	mul_ieee r33.x___, r34.x, r34.x
	mul_ieee r37.x___, r33.x, r37.x
	sub r33.x___, r34.x, r36.x
	sub r33.x___, r38.x, r33.x
	add r33.x___, r33.x, r37.x
	add r33.x___, r34.x, r33.x
	add r36.x___, r33.x, l60
	ushr r33.x___, r35.x, l61
	iadd r33.x___, r35.x, r33.x
	ishr r34.x___, r33.x, l62
	ishl r33.x___, r34.x, l63
	iadd r33.x___, r33.x, l60
	mul_ieee r36.x___, r36.x, r33.x
	inegate r33.x___, r34.x
	iadd r33.x___, r35.x, r33.x
	ishl r33.x___, r33.x, l63
	iadd r33.x___, r33.x, l60
	mul_ieee r35.x___, r36.x, r33.x
	else
	lt r33.x___, l53, r36.x
	mov r35.x___, l64
	if_logicalz r33.x
	lt r33.x___, r36.x, l53
	cmov_logical r35.x___, r33.x, l53, r36.x
	endif
	endif
	else
	lt r33.x___, l53, r34.x
	ixor r33.x___, r33.x, l85
	mov r35.x___, l53
	if_logicalz r33.x
	mov r35.x___, l64
	endif
	endif
	endif
	endif
	endif
	ishl r33.x___, r41.x, l45
	iadd r34.x___, r43.x, r33.x
	mul_ieee r33.x___, r42.x, r39.x
	add r33.x___, r33.x, r35.x
	uav_raw_store_id(12) mem0.x___, r34.x, r33.x
	iadd x0[0], x0[0], l103
	ret
mend ; curves
;ARGSTART:curves
;uniqueid:1030
;memory:datareqd
;function:1:1027
;ARGEND:curves
;DEBUGSTART

;DEBUGEND
func 1029 ; __OpenCL_curves_stub
dcl_typeless_uav_id(8)_stride(4)_length(32)_access(private)
	mov r33, cb1[0]
	mov r34.x___, r33.x000
	mov r33, cb1[1]
	mov r33.x___, r33.x000
	mov r1.x___, r34.x
	mov r1._y__, r33.x
	mcall(1030) (), (r1) ; curves
	ret
ret
endfunc ; __OpenCL_curves_stub
;ARGSTART:__OpenCL_curves_stub
;uniqueid:1029
;memory:uavprivate:0
;function:1:1030
;ARGEND:__OpenCL_curves_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@.str.3
.global@.str.4
.global@.str.5
.global@llvm.readonlypointer.annotations.__OpenCL_curves_kernel
.global@llvm.restrictpointer.annotations.__OpenCL_curves_kernel
.global@llvm.argtypename.annotations.__OpenCL_curves_kernel
.global@llvm.argtypeconst.annotations.__OpenCL_curves_kernel
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
.global@kCenters:0
.global@kTwoOverPi:192
;DEBUGEND
;#DATASTART:224
;#struct:0:192:0:0:182:63:0:56:180:190:148:133:95:55:0:0:174:63:0:52:157:190:91:170:78:55:0:0:167:63:0:44:136:190:229:154:63:182:0:0:161:63:0:224:106:190:63:173:133:182:0:0:155:63:0:0:68:190:190:53:63:55:0:0:149:63:0:144:27:190:92:248:247:52:0:0:144:63:0:64:241:189:213:145:120:55:0:0:139:63:0:224:168:189:250:192:120:55:0:0:134:63:0:160:59:189:102:236:49:182:0:0:128:63:0:0:0:0:0:0:0:0:0:0:128:63:0:0:0:0:0:0:0:0:0:0:106:63:0:0:184:61:235:10:83:55:0:0:94:63:0:232:17:62:148:84:98:55:0:0:82:63:0:208:74:62:238:185:53:55:0:0:72:63:0:200:124:62:158:101:99:54:0:0:62:63:0:168:152:62:202:226:97:182
;#i32:192:8:0:2734261102:1313084713:4230436817:4113882560:3680671129:1011060801:4266746795
;#DATAEND

end
