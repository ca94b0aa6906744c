il_cs_2_0
; UAVs, and counters of all groups, that a register chooses. Here all UAVs are one memory.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:1,2,3,4 i32[]:0,0,0,0 | FileCheck %s
; CHECK: i32[]:11,12,13,14
; CHECK-NEXT: i32[]:3,4,5,6
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_raw_uav_id(3)
dcl_literal l0, 4, 10, 2, 3
imad r0, vAbsTidFlat.x, l0.x, cb1[0].x
mov r2, cb1[2]
uav_raw_load_ext_id(0) r1.x, r0.x, r2.x
iadd r1.x, r1.x, l0.y
uav_raw_store_id(11) mem0.x, r0.x, r1.x
imad r0, vAbsTidFlat.x, l0.x, cb1[1].x
append_buf_alloc_ext_id(0) r3.x, l0.w
append_buf_alloc_ext_id(0) r4.x, l0.z
uav_raw_store_ext_id(0) mem0.x, r0.x, r4.x, l0.w
uav_read_add_ext_id(0)_view(raw) r4.x, r0.x, l0.w, l0.w
endmain
end
