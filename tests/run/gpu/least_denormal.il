il_cs_2_0
; On some chips the least of two numbers is one of them as it is. Who asks for flushed denormals gets them so, whether the
; compiler knows the numbers or not.
; RUN: %run -t gpus -x FlushMinMaxDenorms -g 1 -l 1 %s u32[]:5,3,0,0 | FileCheck %s
; CHECK: u32[]:0,0,0,0
dcl_num_thread_per_group 1
dcl_raw_uav_id(0)
dcl_cb cb1[1]
dcl_literal l0, 5, 3, 0, 0
mov r0.x, cb1[0].x
uav_raw_load_id(0) r1, r0.x
min_ieee r2.x, r1.x, r1.y
min_ieee r2._y__, l0.x, l0.y
uav_raw_store_id(0) mem0.xy, r0.x, r2
end
