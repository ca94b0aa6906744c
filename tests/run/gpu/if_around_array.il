il_cs_2_0
; The array needs no memory, and without it the if is a choice between two values.
; RUN: %run -v -t hestel -g 4 -l 4 %s i32[]:0,0,0,0,3,3,1,0,1,2,2,0,3,2,3,0 | FileCheck %s
; CHECK-NOT: saveexec
; CHECK: i32[]:16,4,8,12,3,4,8,12,2,4,8,12,2,4,8,12
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_indexed_temp_array x0[4]
dcl_literal l0, 16, 4, 8, 12
dcl_literal l1, 7, 9, 11, 13
imad r63.x___, vTidInGrpFlat.x, l0.x, cb1[0].x
uav_raw_load_id(0) r5, r63.x
mov x0[0], l1
mov x0[1], l0
if_logicalnz r5.x
mov x0[1].x, r5.y
endif
mov r3, x0[1]
uav_raw_store_id(0) mem0, r63.x, r3
endmain
end
