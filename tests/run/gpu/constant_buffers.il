il_cs_2_0
; Constant buffers that a register chooses, and registers of constants that the client fills.
; RUN: %run -t gpus -g 4 -l 4 %s i32[16]:0 i32:100 i32:2000 | FileCheck %s
; CHECK: i32[]:2100,4,20,7,2100,4,20,7,2100,4,20,7,2100,4,20,7
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 1, 2, 16
def c3, 7.0, 8.0, 9.0, 10.0
mov r1, l0.y
mov r2, cb[r1.x][1]
mov r3, cbr1[r1.x+0][r1.x+1]
iadd r2.x, r2.x, r3.x
ftoi r2._y, c4.x
mov r2.__z_, i2.y
ftoi r2.___w, c3.x
imad r0.x___, vAbsTidFlat.x, l0.w, cb1[0].x
uav_raw_store_id(11) mem0, r0.x, r2
endmain
end
