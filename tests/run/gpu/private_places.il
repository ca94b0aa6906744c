il_cs_2_0
; What stands in front of an array is no element, also where constants name it: no lane goes there.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:3,5,2,7 | FileCheck %s
; CHECK: i32[]:0,1,2,3
dcl_num_thread_per_group 64
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_indexed_temp_array x0[3]
dcl_literal l0, 0, 1, 3, 4
dcl_literal l1, 0xFFFFFFFF, 0, 0, 0
imad r1.x, vTidInGrp0.x, l0.w, cb1[0].x
uav_raw_load_id(0) r2.x, r1.x
iand r3.x, r2.x, l0.y
mov x0[r3.x].x___, vTidInGrp0.x
mov r4.x, x0[r3.x].x
if_logicalz r2.x
  mov r5.x, l1.x
  iadd r4.x, r4.x, x0[r5.x].w
endif
uav_raw_store_id(0) mem0.x, r1.x, r4.x
end
