il_cs_2_0
; Integers narrower than 32 bits saturate at their own largest and smallest numbers, on chips that don't know them, too.
; So do sums of differences, four of 16 bits in one, too, and those of 64 bits.
; RUN: %run -t gpus %s i32[16]:0 i32[]:32767,-2,-128,127 | FileCheck %s
; CHECK: i32[]:32767,0,127,32767,2147483647,-2147483648,-1,0,-1,2147483647,-1,-1,-1,-1,-65536,16711679
dcl_num_thread_per_group 1
dcl_cb cb1[2]
dcl_raw_uav_id(11)
dcl_literal l0, 16, 0x7FFFFFFF, 0x80000000, -1
dcl_literal l1, 0xFFFF0000, 0x0000FFFF, 0, 0
uav_raw_load_id(11) r0, cb1[1].x
i16add_sat r1.x, r0.x, r0.w
u16sub_sat r1._y__, r0.x, r0.y
i8sub_sat r1.__z_, r0.w, r0.z
i16mad_sat r1.___w, r0.w, r0.x, r0.y
uav_raw_store_id(11) mem0, cb1[0].x, r1
imad_i32_i16_sat r2.x, r0.x, r0.w, l0.y
imad_i32_i8_sat r2._y__, r0.z, r0.w, l0.z
umad_u32_u16_sat r2.__z_, r0.y, r0.y, l0.w
u8sub_sat r2.___w, r0.w, r0.z
iadd r3.x, cb1[0].x, l0.x
uav_raw_store_id(11) mem0, r3.x, r2
vmad_i64_i32_sat r4.xy__, r0.y, r0.y, l0.wy
sad_sat r4.__z_, r0.x, r0.y, r0.y
sad_u32_sat r4.___w, r0.x, r0.y, r0.z
iadd r3.x, r3.x, l0.x
uav_raw_store_id(11) mem0, r3.x, r4
vmad_u64_u32_sat r5.xy__, r0.y, r0.y, r0.yy
qsad_sat r6.xy__, r0.zz, r0.z, l1.xy
mov r5.__zw, r6.xxxy
iadd r3.x, r3.x, l0.x
uav_raw_store_id(11) mem0, r3.x, r5
endmain
end
