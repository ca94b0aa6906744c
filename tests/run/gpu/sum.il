il_cs_2_0
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:1,2,3,4 i32:10 | FileCheck %s
; CHECK: i32[]:11,12,13,14
dcl_num_thread_per_group 4
dcl_cb cb1[2]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 4, 4, 4
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
iadd r1.x___, r1.x, cb1[1].x
uav_raw_store_id(11) mem0.x___, r0.x, r1.x
endmain
end
