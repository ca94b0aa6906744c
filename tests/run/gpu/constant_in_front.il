il_cs_2_0
; Constants in front of a buffer's first row are 0, and that one still holds what it held.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:4,5,7,12 i32:0 | FileCheck %s
; RUN: %run -t gpus -x DirectRoute -g 4 -l 4 %s i32[]:4,5,7,12 i32:0 | FileCheck %s
; CHECK: i32[]:3,3,3,3
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 0, 0xFFFFFFFF
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
mov r1, cb1[0]
mov r2, l0
mov r3, cb1[r2.w+0]
mov r4, cb1[1]
mov r5, cb1[r4.x+0]
iadd r4.x, r4.x, l0.w
mov r6, cb1[r4.x+0]
ior r3, r3, r6
ior r3.xy, r3.xy, r3.zw
ior r3.x, r3.x, r3.y
ieq r3.x, r3.x, l0.z
iand r3.x, r3.x, l0.y
ieq r5, r5, r1
iand r5.xy, r5.xy, r5.zw
iand r5.x, r5.x, r5.y
ieq r1.y, r1.x, l0.z
iadd r1.y, r1.y, l0.y
iand r5.x, r5.x, r1.y
iadd r3.x, r3.x, r5.x
iadd r3.x, r3.x, r1.y
uav_raw_store_id(11) mem0.x___, r0.x, r3.x
endmain
end
