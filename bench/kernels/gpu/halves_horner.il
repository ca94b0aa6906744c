il_cs_2_0
; -g 64 -l 64 u32[64]:1
; A polynomial of seventh degree on both halves of each word, by Horner's rule.
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_cb cb1[1]
dcl_literal l0, 4, 16, 0xFFFF, 0
dcl_literal l1, 0x3D00, 0x3800, 0xB400, 0x3A00
dcl_literal l2, 0x4000, 0xBE00, 0x3000, 0x4200
imul r0.x___, vAbsTidFlat.x, l0.x
iadd r0.x___, r0.x, cb1[0].x
uav_raw_load_id(0) r1.x___, r0.x
ushr r1._y__, r1.x, l0.y
f16fma r2.xy__, r1.xyxx, l1.xxxx, l1.yyyy
f16fma r2.xy__, r1.xyxx, r2.xyxx, l1.zzzz
f16fma r2.xy__, r1.xyxx, r2.xyxx, l1.wwww
f16fma r2.xy__, r1.xyxx, r2.xyxx, l2.xxxx
f16fma r2.xy__, r1.xyxx, r2.xyxx, l2.yyyy
f16fma r2.xy__, r1.xyxx, r2.xyxx, l2.zzzz
f16fma r2.xy__, r1.xyxx, r2.xyxx, l2.wwww
iand r2.x___, r2.x, l0.z
ishl r2._y__, r2.y, l0.y
ior r2.x___, r2.x, r2.y
uav_raw_store_id(0) mem0.x___, r0.x, r2.x
endmain
end
