; Values that all lanes share wait in lanes until lanes that part pick some of them. Each goes to its vector register
; before the next one is loaded.
; RUN: %run -t gpus -g 4 -l 4 -o '-O2 -limit-scalar-registers=24' %s i32[4]:0 i32:3 | FileCheck %s
; CHECK: i32[]:844119579,1819737826,844119579,1819737826
il_cs_2_0
dcl_num_thread_per_group 4
dcl_cb cb1[2]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 1, 2, 4
mov r0.x, vAbsTidFlat.x
dcl_literal l10, 101, 0, 0, 0
dcl_literal l11, 103, 0, 0, 0
dcl_literal l12, 105, 0, 0, 0
dcl_literal l13, 107, 0, 0, 0
dcl_literal l14, 109, 0, 0, 0
dcl_literal l15, 111, 0, 0, 0
dcl_literal l16, 113, 0, 0, 0
dcl_literal l17, 115, 0, 0, 0
dcl_literal l18, 117, 0, 0, 0
dcl_literal l19, 119, 0, 0, 0
dcl_literal l20, 121, 0, 0, 0
dcl_literal l21, 123, 0, 0, 0
dcl_literal l22, 125, 0, 0, 0
dcl_literal l23, 127, 0, 0, 0
dcl_literal l24, 129, 0, 0, 0
dcl_literal l25, 131, 0, 0, 0
dcl_literal l26, 133, 0, 0, 0
dcl_literal l27, 135, 0, 0, 0
dcl_literal l28, 137, 0, 0, 0
dcl_literal l29, 139, 0, 0, 0
dcl_literal l30, 141, 0, 0, 0
dcl_literal l31, 143, 0, 0, 0
dcl_literal l32, 145, 0, 0, 0
dcl_literal l33, 147, 0, 0, 0
dcl_literal l34, 149, 0, 0, 0
dcl_literal l35, 151, 0, 0, 0
dcl_literal l36, 153, 0, 0, 0
dcl_literal l37, 155, 0, 0, 0
dcl_literal l38, 157, 0, 0, 0
dcl_literal l39, 159, 0, 0, 0
imul r100.x, cb1[1].x, l10.x
imul r101.x, cb1[1].x, l11.x
imul r102.x, cb1[1].x, l12.x
imul r103.x, cb1[1].x, l13.x
imul r104.x, cb1[1].x, l14.x
imul r105.x, cb1[1].x, l15.x
imul r106.x, cb1[1].x, l16.x
imul r107.x, cb1[1].x, l17.x
imul r108.x, cb1[1].x, l18.x
imul r109.x, cb1[1].x, l19.x
imul r110.x, cb1[1].x, l20.x
imul r111.x, cb1[1].x, l21.x
imul r112.x, cb1[1].x, l22.x
imul r113.x, cb1[1].x, l23.x
imul r114.x, cb1[1].x, l24.x
imul r115.x, cb1[1].x, l25.x
imul r116.x, cb1[1].x, l26.x
imul r117.x, cb1[1].x, l27.x
imul r118.x, cb1[1].x, l28.x
imul r119.x, cb1[1].x, l29.x
imul r120.x, cb1[1].x, l30.x
imul r121.x, cb1[1].x, l31.x
imul r122.x, cb1[1].x, l32.x
imul r123.x, cb1[1].x, l33.x
imul r124.x, cb1[1].x, l34.x
imul r125.x, cb1[1].x, l35.x
imul r126.x, cb1[1].x, l36.x
imul r127.x, cb1[1].x, l37.x
imul r128.x, cb1[1].x, l38.x
imul r129.x, cb1[1].x, l39.x
iand r1.x, r0.x, l0.y
if_logicalnz r1.x
ixor r200.x, r100.x, r101.x
ixor r201.x, r101.x, r104.x
ixor r202.x, r102.x, r107.x
ixor r203.x, r103.x, r110.x
ixor r204.x, r104.x, r113.x
ixor r205.x, r105.x, r116.x
ixor r206.x, r106.x, r119.x
ixor r207.x, r107.x, r122.x
ixor r208.x, r108.x, r125.x
ixor r209.x, r109.x, r128.x
ixor r210.x, r110.x, r101.x
ixor r211.x, r111.x, r104.x
ixor r212.x, r112.x, r107.x
ixor r213.x, r113.x, r110.x
ixor r214.x, r114.x, r113.x
ixor r215.x, r115.x, r116.x
ixor r216.x, r116.x, r119.x
ixor r217.x, r117.x, r122.x
ixor r218.x, r118.x, r125.x
ixor r219.x, r119.x, r128.x
ixor r220.x, r120.x, r101.x
ixor r221.x, r121.x, r104.x
ixor r222.x, r122.x, r107.x
ixor r223.x, r123.x, r110.x
ixor r224.x, r124.x, r113.x
ixor r225.x, r125.x, r116.x
ixor r226.x, r126.x, r119.x
ixor r227.x, r127.x, r122.x
ixor r228.x, r128.x, r125.x
ixor r229.x, r129.x, r128.x
else
mov r200.x, r101.x
mov r201.x, r108.x
mov r202.x, r115.x
mov r203.x, r122.x
mov r204.x, r129.x
mov r205.x, r106.x
mov r206.x, r113.x
mov r207.x, r120.x
mov r208.x, r127.x
mov r209.x, r104.x
mov r210.x, r111.x
mov r211.x, r118.x
mov r212.x, r125.x
mov r213.x, r102.x
mov r214.x, r109.x
mov r215.x, r116.x
mov r216.x, r123.x
mov r217.x, r100.x
mov r218.x, r107.x
mov r219.x, r114.x
mov r220.x, r121.x
mov r221.x, r128.x
mov r222.x, r105.x
mov r223.x, r112.x
mov r224.x, r119.x
mov r225.x, r126.x
mov r226.x, r103.x
mov r227.x, r110.x
mov r228.x, r117.x
mov r229.x, r124.x
endif
mov r9.x, r0.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r200.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r201.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r202.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r203.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r204.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r205.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r206.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r207.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r208.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r209.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r210.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r211.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r212.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r213.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r214.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r215.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r216.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r217.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r218.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r219.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r220.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r221.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r222.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r223.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r224.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r225.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r226.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r227.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r228.x
imul r9.x, r9.x, l0.w
ixor r9.x, r9.x, r229.x
imad r5.x, r0.x, l0.w, cb1[0].x
uav_raw_store_id(11) mem0.x, r5.x, r9.x
endmain
end
