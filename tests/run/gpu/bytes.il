il_cs_2_0
; RUN: %run -t gpus -g 4 -l 4 %s u32[]:1,250,3,255 | FileCheck %s
; CHECK: u32[]:8,1,10,6
; Sums of bytes, chosen by an if.
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 4, 7, 100, 0
imad r0.x, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(0) r1.x, r0.x
i8add r2.x, r1.x, l0.y
ult r3.x, r1.x, l0.z
if_logicalz r3.x
  mov r2.x, r1.x
  i8add r2.x, r2.x, l0.y
endif
uav_raw_store_id(0) mem0.x, r0.x, r2.x
endmain
end
