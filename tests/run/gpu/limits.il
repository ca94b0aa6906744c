il_cs_2_0
; Limits of what is no number, as min and max have them: the second operand wins.
; RUN: %run -t gpus %s f32[8]:0 f32[]:nan,0.75,0,0 | FileCheck %s
; CHECK: f32[]:1,0,0.75,0,0.75,0,2,0.5
dcl_num_thread_per_group 1
dcl_cb cb1[2]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l1, 0, 1.0, 0.5, 2.0
dcl_literal l2, 16, 0, 0, 0
uav_raw_load_id(11) r1, cb1[1].x
min r2, r1.xxyy, l1.yyyy
max r2, r2, l1.xxxx
max r3, r1.xxyy, l1.xxxx
min r3, r3, l1.yyyy
mov r4.x, r2.x
mov r4._y__, r3.x
max r4.__z_, r3.xxxx, r3.zzzz
min r4.___w, r3.xxxx, r3.zzzz
uav_raw_store_id(11) mem0, cb1[0].x, r4
max r5.x, r3.z, r3.x
min r5._y__, r3.zzzz, r3.xxxx
min r6.x, r1.x, l1.w
max r5.__z_, r6.xxxx, l1.zzzz
max r6.x, r1.x, l1.z
min r5.___w, r6.xxxx, l1.wwww
iadd r7.x, cb1[0].x, l2.x
uav_raw_store_id(11) mem0, r7.x, r5
endmain
end
