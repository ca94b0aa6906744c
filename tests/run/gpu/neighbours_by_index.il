; Four neighbours, each by an index of its own, are loaded at once.
; RUN: %run -t gpus -g 4 -l 4 %s u32[]:1,2,3,4,5,6,7,8 | FileCheck %s
; RUN: %run -t hestel -v -g 4 -l 4 %s u32[]:1,2,3,4,5,6,7,8 | FileCheck --check-prefix=CODE %s
; CHECK: u32[]:1234,2345,3456,4567,
; CODE:     buffer_load_dwordx4
; CODE-NOT: buffer_load
il_cs_2_0
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 1, 2, 3, 10
dcl_literal l1, 4, 0, 0, 0
mov r0, vTidInGrp0.xxxx
iadd r1._yzw, r0, l0.xxyz
mov r1.x, r0.x
ishl r1, r1, l0.y
iadd r1, r1, cb1[0].x
uav_raw_load_id(0) r2.x, r1.x
uav_raw_load_id(0) r3.x, r1.y
uav_raw_load_id(0) r4.x, r1.z
uav_raw_load_id(0) r5.x, r1.w
imad r2.x, r2.x, l0.w, r3.x
imad r2.x, r2.x, l0.w, r4.x
imad r2.x, r2.x, l0.w, r5.x
fence_threads_memory
uav_raw_store_id(0) mem0.x, r1.x, r2.x
endmain
end
