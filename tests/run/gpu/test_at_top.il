; A loop that tests at its start, for 100 rounds and as many more as the lane's number: a round has five instructions.
; RUN: %run -c -t hestel -g 64 -l 64 %s i32[64]:0 | FileCheck %s
; CHECK: instructions: {{8[0-9][0-9]$}}
; CHECK: i32[]:0,100,1,103,
il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 4, 100
mov r0.x, vTidInGrp0.x
iadd r0.y, r0.x, l0.w
mov r1.x, l0.x
mov r1.y, l0.x
whileloop
  ige r1.z, r1.x, r0.y
  break_logicalnz r1.z
  ixor r1.y, r1.y, r1.x
  iadd r1.x, r1.x, l0.y
endloop
imad r0.x, r0.x, l0.z, cb1[0].x
uav_raw_store_id(0) mem0.x, r0.x, r1.y
end
