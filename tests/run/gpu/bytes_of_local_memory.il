; Bytes share a register with other bytes, and with values of 16 bits, wherever in memory they come from.
; RUN: %run -t gpus -g 1 -l 1 %s u32[]:0xFE07FD05,0 | FileCheck %s
; RUN: %run -t hestel -v -g 1 -l 1 %s u32[]:0xFE07FD05,0 | FileCheck --check-prefix=CODE %s
; 5 * -3 = -15; 7 * 5 - 15 = 20; 0xFD05 * 7 + 20 = 0xEB37
; CHECK:    u32[]:4261936389,60215
; CODE:     ds_read_i8_d16_hi
; CODE:     ds_read_u16_d16_hi
il_cs_2_0
dcl_num_thread_per_group 1
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_lds_id(1) 16
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 0xFFFF, 0, 0, 0
uav_raw_load_id(0) r0.x, cb1[0].x
lds_store_id(1) l0.x, r0.x
lds_load_ubyte_id(1) r1.x, l0.x
lds_load_byte_id(1) r2.x, l0.y
lds_load_ubyte_id(1) r3.x, l0.z
lds_load_ushort_id(1) r4.x, l0.x
u16mul r5.x, r1.x, r2.x
u16mad r5.x, r3.x, r1.x, r5.x
u16mad r5.x, r4.x, r3.x, r5.x
iand r5.x, r5.x, l1.x
iadd r6.x, cb1[0].x, l0.w
uav_raw_store_id(0) mem0.x, r6.x, r5.x
endmain
end
