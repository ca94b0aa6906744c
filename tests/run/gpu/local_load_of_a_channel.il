il_cs_2_0
; A load from local memory leaves the other channels alone.
; RUN: %run -t gpus -g 4 -l 4 %s i32[4]:0 | FileCheck %s
; CHECK: i32[]:7,8,9,10
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_lds_id(1) 64
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 7, 0, 0
imad r0.x, vAbsTidFlat.x, l0.x, cb1[0].x
imul r1.x, vTidInGrp0.x, l0.x
iadd r2.y, vTidInGrp0.x, l0.y
lds_store_id(1) r1.x, r1.x
lds_load_id(1) r2.x, r1.x
uav_raw_store_id(11) mem0.x, r0.x, r2.y
end
