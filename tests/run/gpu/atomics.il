il_cs_2_0
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:1,4,5,12 i32[]:0 i32[]:0 | FileCheck %s
; CHECK: i32[]:0,1,2,3
; CHECK: i32[]:22
; CHECK: i32[]:4
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 2, 3
dcl_literal l1, 0, 5, 10, 7
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
uav_add_id(11) cb1[1].x, r1.x
uav_read_add_id(11) r2.x___, cb1[2].x, l0.y
uav_raw_store_id(11) mem0.x___, r0.x, r2.x
endmain
end
