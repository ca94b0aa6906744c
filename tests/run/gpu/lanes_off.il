il_cs_2_0
; Odd lanes read their neighbours, which are off: receivelane gives 0 for these, receivelane_wave their values.
; RUN: %run -t gpus -g 8 -l 8 %s i32[8]:0 | FileCheck %s
; CHECK: i32[]:0,11,0,13,0,15,0,17
dcl_num_thread_per_group 8
dcl_cb cb1[1]
dcl_wavesize 64
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 1, 4, 11
lane_id r1.x
iadd r2.x, r1.x, l0.w
ixor r3.x, r1.x, l0.y
mov r4.x, l0.x
iand r5.x, r1.x, l0.y
if_logicalnz r5.x
receivelane_wave r4.x, r2.x, r3.x, l0.x, l0.x
receivelane r6.x, r2.x, r3.x, l0.x, l0.x
iadd r4.x, r4.x, r6.x
endif
imad r0.x, r1.x, l0.z, cb1[0].x
uav_raw_store_id(11) mem0.x, r0.x, r4.x
end
