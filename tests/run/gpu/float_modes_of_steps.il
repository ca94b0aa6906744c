il_cs_2_0
; A fraction keeps denormals where it is told to, though several instructions compute it. A result that is scaled rounds
; as the program does, whatever the instruction in front of it wanted.
; RUN: %run -t gpus -g 1 -l 1 %s u32[4]:0 | FileCheck %s
; CHECK: u32[]:1065353215,1065353215,1065353217,4286578688
dcl_num_thread_per_group 1
dcl_raw_uav_id(0)
dcl_cb cb1[1]
dcl_literal l0, 0x20, 0x3F800000, 0x33000000, 0xFF000000
mov r0, l0
iadd r0, r0, vTidInGrpFlat.x
frc_fnone r1, r0.x_neg(xyzw)
add_rtp r1.__z, r0.y, r0.z
round_plusinf_x4 r1.___w, r0.w
uav_raw_store_id(0) mem0, cb1[0].x, r1
endmain
end
