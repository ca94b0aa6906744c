il_cs_2_0
; No lane enters the if: nothing is written, not even for the lane that is named.
; RUN: %run -t gpus -g 4 -l 4 %s i32[8]:0 | FileCheck %s
; CHECK: i32[]:15,16,17,18
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 2, 4, 15, 255
dcl_literal l1, 100, 16, 0, 0
imad r5.x, vTidInGrp.x, l0.y, cb1[0].x
uav_raw_load_id(0) r4.x, r5.x
mov r6.x, cb1[0].y
mov r7.x, r4.x
iadd r1.x, vTidInGrp.x, l0.z
ilt r3.x, l1.x, r4.x
if_logicalnz r3.x
umul r7.x, r4.x, r4.x
umul r7.x, r7.x, r4.x
umul r7.x, r7.x, r7.x
writelane r1.x, r6.x, l0.x
endif
uav_raw_store_id(0) mem0.x, r5.x, r1.x
iadd r5.x, r5.x, l1.y
uav_raw_store_id(0) mem0.x, r5.x, r7.x
end
