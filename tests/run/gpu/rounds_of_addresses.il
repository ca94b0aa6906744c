; A loop over addresses ends at the first one and a constant: 8 rounds, wherever that is.
; RUN: %run -t gpus -g 4 -l 4 %s u32[4]:0 | FileCheck %s
; RUN: %run -v -t hestel -g 4 -l 4 %s u32[4]:0 | FileCheck --implicit-check-not=branch %s
; CHECK: u32[]:13441424,13454544,13467664,13480784
il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 4, 32, 3, 0
imad r0.x, vTidInGrp0.x, l0.x, cb1[0].x
mov r1.x, r0.x
iadd r1.y, r0.x, l0.y
mov r1.z, l0.w
whileloop
  ieq r1.w, r1.x, r1.y
  break_logicalnz r1.w
  imul r1.z, r1.z, l0.z
  iadd r1.z, r1.z, r1.x
  iadd r1.x, r1.x, l0.x
endloop
uav_raw_store_id(0) mem0.x, r0.x, r1.z
end
