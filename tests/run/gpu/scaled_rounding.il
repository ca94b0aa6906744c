il_cs_2_0
; A result that is scaled rounds as the program does, whatever the instruction in front of it wanted.
; RUN: %run -t gpus -g 1 -l 1 %s u32[2]:0 | FileCheck %s
; CHECK: u32[]:1065353217,4286578688
dcl_num_thread_per_group 1
dcl_raw_uav_id(0)
dcl_cb cb1[1]
dcl_literal l0, 0x3F800000, 0x33000000, 0xFF000000, 0
iadd r0, l0, vTidInGrpFlat.x
add_rtp r1.x, r0.x, r0.y
round_plusinf_x4 r1._y, r0.z
uav_raw_store_id(0) mem0.xy, cb1[0].x, r1
endmain
end
