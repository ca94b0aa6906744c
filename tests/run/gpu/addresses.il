il_cs_2_0
; Shifts of an address that cut off bits do so; constant parts may come before a product or behind it.
; RUN: %run -t gpus %s i32[]:305398786,7,8,9,10 i32[4]:0 | FileCheck %s
; CHECK:      i32[]:305398786,7,8,9,10
; CHECK-NEXT: i32[]:8,9,10,7
dcl_num_thread_per_group 1
dcl_cb cb1[2]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 16, 14, 2, 4
dcl_literal l1, 3, -1, 8, 0x80000000
ior r5, cb1[0].x, l1.w
ishl r5, r5, l0.z
ushr r5, r5, l0.z
uav_raw_load_id(11) r1.x___, r5.x
ishl r2.x___, r1.x, l0.x
ushr r2.x___, r2.x, l0.y
uav_raw_load_id(11) r4.x___, r2.x
ushr r2.x___, r2.x, l0.z
iadd r3.x___, r2.x, l1.y
imul r3.x___, r3.x, l0.w
iadd r3.x___, r3.x, l1.z
uav_raw_load_id(11) r6.x___, r3.x
mov r4._y__, r6.x
iadd r3.x___, r2.x, l0.z
ishl r3.x___, r3.x, l0.z
uav_raw_load_id(11) r6.x___, r3.x
mov r4.__z_, r6.x
iadd r3.x___, r2.x, l1.y
ishl r3.x___, r3.x, l0.z
uav_raw_load_id(11) r6.x___, r3.x
mov r4.___w, r6.x
uav_raw_store_id(11) mem0, cb1[1].x, r4
endmain
end
