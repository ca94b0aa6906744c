il_cs_2_0
; A switch that has only a default: all lanes go there together, so the first of them is the same for all.
; RUN: %run -t gpus -g 4 -l 4 %s u32[4]:9 | FileCheck %s
; RUN: %run -t gpus -o -O0 -g 4 -l 4 %s u32[4]:9 | FileCheck %s
; CHECK: u32[]:0,0,0,0
dcl_num_thread_per_group 4
dcl_cb cb1[2]
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 2, 3
dcl_literal l1, 4, 7, 15, 255
dcl_wavesize 64
mov r5, vAbsTidFlat.x
mov r34.x, l0.x
whileloop
ige r20.x, r34.x, l0.w
break_logicalnz r20.x
iadd r34.x, r34.x, l0.y
switch r5.x
default
lane_id r20.x
readfirstlane r20.x, r20.x
readlane r21.x, r5.y, r20.x
mov r5.xy__, r21.x
endswitch
endloop
imul r0.x, vAbsTidFlat.x, l1.x
iadd r0.x, r0.x, cb1[0].x
uav_raw_store_id(0) mem0.x, r0.x, r5.x
endmain
end
