il_cs_2_0
; The row in front of a buffer is 0, and its first row isn't, also where a register chooses neither by its number.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:4,5,7,12 i32:1 | FileCheck %s
; CHECK: i32[]:1,1,1,1
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 0xFFFFFFFE, 0xFFFFFFFF
mov r4, cb1[1]
iadd r4.xy, r4.xx, l0.zw
mov r1, cb1[r4.x+0]
mov r2, cb1[r4.y+0]
mov r3, cb1[0]
ieq r3, r3, r2
iand r3.xy, r3.xy, r3.zw
iand r3.x, r3.x, r3.y
iand r3.x, r3.x, l0.y
ior r1.xy, r1.xy, r1.zw
ior r1.x, r1.x, r1.y
iadd r3.x, r3.x, r1.x
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_store_id(11) mem0.x___, r0.x, r3.x
endmain
end
