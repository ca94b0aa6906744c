il_cs_2_0
; Values that are the same in all lanes of a round, stored together with the lane's own behind a loop that lanes leave in
; different rounds: each lane has those of its last round.
; RUN: %run -t gpus -o -O2 -g 6 -l 6 %s u32[12]:0 | FileCheck %s
; CHECK: u32[]:1,1,1,1,6,2,31,3,156,4,781,5
dcl_literal l0, 8, 4, 0, 1
dcl_literal l1, 5, -3, 0, 0
mov r0.x, vTidInGrpFlat.x
mov r1, l0.z
mov r2, l0.z
mov r3, l0.z
whileloop
  iadd r2.x, r2.x, l0.w
  imad r1.x, r1.x, l1.x, l0.w
  iadd r3.x, r3.x, l1.y
  ult r4.x, r2.x, r0.x
  continue_logicalnz r4.x
  ult r4.x, l0.z, r3.x
  if_logicalz r4.x
    iadd r2.x, r2.x, l0.w
  else
    break
  endif
endloop
imad r5.x, r0.x, l0.x, cb1[0].x
uav_raw_store_id(10) mem0.x, r5.x, r1.x
iadd r5.x, r5.x, l0.y
uav_raw_store_id(10) mem0.x, r5.x, r2.x
end
