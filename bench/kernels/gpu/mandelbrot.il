mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
; -g 8,8 -l 8,8 i32[64]:0 i32:8 i32:64
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;$$$$$$$$$$
endmain
;DEBUGSTART
;DEBUGEND
func 1024 ; __OpenCL_mandelbrot_kernel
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
call 1026 ; __OpenCL_mandelbrot_stub
ret
endfunc ; __OpenCL_mandelbrot_kernel
;ARGSTART:__OpenCL_mandelbrot_kernel
;version:3:1:111
;device:deverel
;uniqueid:1024
;memory:uavprivate:0
;memory:hwlocal:0
;memory:hwregion:0
;pointer:out:u32:1:1:0:uav:12:4:RW:0:1
;value:w:u32:1:1:16
;value:most:u32:1:1:32
;function:1:1026
;uavid:11
;printfid:9
;cbid:10
;privateid:8
;reflection:0:uint*
;reflection:1:uint
;reflection:2:uint
;ARGEND:__OpenCL_mandelbrot_kernel
mdef(1027)_out(0)_in(1)_outline ; mandelbrot
dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_write)
dcl_literal l11, 0x00000000, 0x00000000, 0x00000000, 0x00000000; f128:i128 00
dcl_literal l21, 0x00000001, 0x00000001, 0x00000001, 0x00000001; f128:i128 42949672974294967297
dcl_literal l22, 0x00000002, 0x00000002, 0x00000002, 0x00000002; f128:i128 85899345948589934594
dcl_literal l13, 0x2F800000, 0x2F800000, 0x2F800000, 0x2F800000; f128:i128 34227357175984947203422735717598494720
dcl_literal l14, 0x3F800000, 0x3F800000, 0x3F800000, 0x3F800000; f128:i128 45756572224737771524575657222473777152
dcl_literal l15, 0x40200000, 0x40200000, 0x40200000, 0x40200000; f128:i128 46206932187579678724620693218757967872
dcl_literal l17, 0x40400000, 0x40400000, 0x40400000, 0x40400000; f128:i128 46297004180148060164629700418014806016
dcl_literal l19, 0x40800000, 0x40800000, 0x40800000, 0x40800000; f128:i128 46477148165284823044647714816528482304
dcl_literal l12, 0x6F800000, 0x6F800000, 0x6F800000, 0x6F800000; f128:i128 80344217370996244488034421737099624448
dcl_literal l16, 0xBFA00000, 0xBFA00000, 0xBFA00000, 0xBFA00000; f128:i128 1380803646073287475213808036460732874752
dcl_literal l18, 0xC0100000, 0xC0100000, 0xC0100000, 0xC0100000; f128:i128 1383956165813180825613839561658131808256
dcl_literal l20, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF; f128:i128 1844674407370955161518446744073709551615
	mov r40.x___, in0.z
	mov r45.x___, in0.y
	mov r46.x___, in0.x
	mov r33, x0[1].xyz0
	mov r43.x___, r33.y000
	mov r44.x___, r33.x000
	ieq r33.x___, r40.x, l11
	mov r36.x___, l11
	if_logicalz r33.x
	utof r35.x___, r45.x
	abs r33.x___, r35.x
	lt r33.x___, l12, r33.x
	cmov_logical r34.x___, r33.x, l13, l14
	mul_ieee r35.x___, r35.x, r34.x
	div_zeroop(infinity) r33.x___, l15, r35.x
	mul_ieee r36.x___, r33.x, r34.x
	utof r33.x___, r43.x
	mul_ieee r33.x___, r36.x, r33.x
	add r42.x___, r33.x, l16
	div_zeroop(infinity) r33.x___, l17, r35.x
	mul_ieee r34.x___, r33.x, r34.x
	utof r33.x___, r44.x
	mul_ieee r33.x___, r34.x, r33.x
	add r41.x___, r33.x, l18
	mov r37.x___, l11
	mov r38.x___, l11
	mov r39.x___, l11
	whileloop
	mul_ieee r35.x___, r38.x, r38.x
	mul_ieee r34.x___, r39.x, r39.x
	add r33.x___, r34.x, r35.x
	lt r33.x___, r33.x, l19
	ixor r33.x___, r33.x, l20
	mov r36.x___, r37.x
	break_logicalnz r33.x
	sub r33.x___, r35.x, r34.x
	add r34.x___, r41.x, r33.x
	add r33.x___, r38.x, r38.x
	mul_ieee r33.x___, r39.x, r33.x
	add r39.x___, r42.x, r33.x
	iadd r37.x___, r37.x, l21
	ieq r33.x___, r40.x, r37.x
	mov r36.x___, r40.x
	mov r38.x___, r34.x
	break_logicalnz r33.x
	endloop
	endif
	imul r33.x___, r43.x, r45.x
	iadd r33.x___, r33.x, r44.x
	ishl r33.x___, r33.x, l22
	iadd r33.x___, r46.x, r33.x
	uav_raw_store_id(12) mem0.x___, r33.x, r36.x
	ret
mend ; mandelbrot
;ARGSTART:mandelbrot
;uniqueid:1027
;ARGEND:mandelbrot
;DEBUGSTART

;DEBUGEND
func 1026 ; __OpenCL_mandelbrot_stub
	mov r33, cb1[0]
	mov r35.x___, r33.x000
	mov r33, cb1[1]
	mov r34.x___, r33.x000
	mov r33, cb1[2]
	mov r33.x___, r33.x000
	mov r1.x___, r35.x
	mov r1._y__, r34.x
	mov r1.__z_, r33.x
	mcall(1027) (), (r1) ; mandelbrot
	ret
ret
endfunc ; __OpenCL_mandelbrot_stub
;ARGSTART:__OpenCL_mandelbrot_stub
;uniqueid:1026
;memory:uavprivate:0
;function:1:1027
;ARGEND:__OpenCL_mandelbrot_stub
;DEBUGSTART

.global@.str
.global@.str.1
.global@.str.2
.global@.str.3
.global@llvm.restrictpointer.annotations.__OpenCL_mandelbrot_kernel
.global@llvm.argtypename.annotations.__OpenCL_mandelbrot_kernel
.global@sgv
.global@fgv
.global@lvgv
.global@rvgv
.global@llvm.global.annotations
;DEBUGEND

end
