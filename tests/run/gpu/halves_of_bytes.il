il_cs_2_0
; A signed byte is 16 bits without a sign to some operations, one without a sign is positive to others.
; RUN: %run -t gpus %s u32[4]:0 u32[4]:0 u32[]:0x8000,0x7fffffff | FileCheck %s
; CHECK:      u32[]:65408,304801280,4088,65408
; CHECK-NEXT: u32[]:128,596480,8,128
dcl_num_thread_per_group 1
dcl_cb cb1[3]
dcl_raw_uav_id(10)
dcl_literal l0, 8, 0x1234, 0, 16
uav_raw_load_id(10) r0.xy, cb1[2].x
ibit_extract r1.x, l0.x, l0.x, r0.x
u16min r2.x, r1.x, r0.y
umad_u32_u16 r2._y, r1.x, l0.y, l0.z
u16div r2.__z, r1.x, l0.w
u16max r2.___w, r1.x, l0.w
uav_raw_store_id(10) mem0, cb1[0].x, r2
ubit_extract r1.x, l0.x, l0.x, r0.x
i16max r2.x, r1.x, r0.y
imad_i32_i16 r2._y, r1.x, l0.y, l0.z
i16div r2.__z, r1.x, l0.w
i16max r2.___w, r1.x, l0.z
uav_raw_store_id(10) mem0, cb1[1].x, r2
endmain
end
