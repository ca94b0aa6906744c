il_cs_2_0
; The other lanes keep the old value, which is read again behind the write.
; RUN: %run -t gpus -g 4 -l 4 %s i32[8]:0 | FileCheck %s
; CHECK: i32[]:15,16,255,18,30,32,272,36
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 2, 4, 15, 255
dcl_literal l1, 16, 0, 0, 0
iadd r1.x, vTidInGrp.x, l0.z
mov r2.x, r1.x
writelane r1.x, l0.w, l0.x
imad r5.x, vTidInGrp.x, l0.y, cb1[0].x
uav_raw_store_id(0) mem0.x, r5.x, r1.x
iadd r5.x, r5.x, l1.x
iadd r2.x, r2.x, r1.x
uav_raw_store_id(0) mem0.x, r5.x, r2.x
end
