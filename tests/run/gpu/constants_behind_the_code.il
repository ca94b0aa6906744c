il_cs_2_0
; Arrays of constants needn't be filled: lanes read them from behind the code, and so does a scalar load.
; What a move changes isn't the constant that it reads.
; RUN: %run -t gpus -x EmbedConstantArrays -g 8 -l 4 %s i32:3 i32[8]:0 | FileCheck %s
; RUN: %run -t gpus -x EmbedConstantArrays -o -O0 -g 8 -l 4 %s i32:3 i32[8]:0 | FileCheck %s
; CHECK: i32[]:50,60,70,80,50,60,70,80
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_indexed_temp_array x0[4]
dcl_indexed_temp_array x1[4]
dcl_indexed_temp_array x2[2]
dcl_literal l0, 10, 20, 30, 40
dcl_literal l1, 4, 3, 0, 0
dcl_literal l2, 2.0, 1.0, 0, 1
mov x0[0], l0
mov x0[1], l0.yzwx
mov x0[2], l0.zwxy
mov x0[3], l0.wxyz
mov x1[0], l1
mov x1[3], l0.wxyz
iand r0.x___, vAbsTidFlat.x, l1.y
mov r1.x___, x0[r0.x]
mov r3, cb1[0]
mov r3, x1[r3.x]
iadd r1.x, r1.x, r3.x
mov_sat r4, l2.x
mov x2[0], r4
mov x2[1], r4
iand r0.x, r0.x, l2.w
mov r4.x___, x2[r0.x]
ixor r4.x, r4.x, l2.y
iadd r1.x, r1.x, r4.x
imad r2.x___, vAbsTidFlat.x, l1.x, cb1[1].x
uav_raw_store_id(11) mem0.x___, r2.x, r1.x
endmain
end
