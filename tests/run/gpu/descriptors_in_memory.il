il_cs_2_0
; A buffer whose descriptor lies in memory, too: the register has its address.
; RUN: %run -t gpus %s i32[]:7,0 i32[]:0,1,-1,151468 | FileCheck %s
; CHECK: i32[]:7,8
dcl_num_thread_per_group 1
dcl_cb cb1[4]
dcl_literal l0, 1, 4, 0, 0
mov r0.x___, cb1[1].x
mov r0._y__, l0.xxxx
uav_raw_load_ext_indirect r1.x, cb1[0].x, r0.xyyy
iadd r1.x, r1.x, l0.x
iadd r2.x, cb1[0].x, l0.y
uav_raw_store_ext_indirect mem0.x, r2.x, r1.x, r0.xyyy
end
