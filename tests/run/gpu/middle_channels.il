il_cs_2_0
; Only y and z are read: two dwords are loaded.
; RUN: %run -v -t hestel -g 4 -l 4 %s i32[]:1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16 | FileCheck %s
; CHECK: buffer_load_dwordx2 {{.*}}offset:4  // r3.yz
; CHECK: i32[]:2,3,3,4,6,7,7,8,10,11,11,12,14,15,15,16
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_raw_srv_id(2)
dcl_literal l0, 16, 0, 0, 0
imad r2.x___, vTidInGrpFlat.x, l0.x, cb1[0].x
srv_raw_load_id(2) r3._yz_, r2.x
uav_raw_store_id(0) mem0.xy, r2.x, r3.yzyz
endmain
end
