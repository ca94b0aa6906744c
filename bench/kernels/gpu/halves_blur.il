il_cs_2_0
; -g 64 -l 64 u32[64]:0 u32[66]:1
; Each half becomes the weighted mean of itself and its neighbours. A work-item has the two of one word.
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_cb cb1[2]
dcl_literal l0, 4, 16, 0xFFFF, 8
dcl_literal l1, 0x3400, 0x3800, 0, 0
imul r0.x___, vAbsTidFlat.x, l0.x
iadd r0._y__, r0.x, cb1[1].x
iadd r0.x___, r0.x, cb1[0].x
iadd r0.__z_, r0.y, l0.x
iadd r0.___w, r0.y, l0.w
uav_raw_load_id(0) r1.x___, r0.y
uav_raw_load_id(0) r7.x___, r0.z
uav_raw_load_id(0) r8.x___, r0.w
mov r1._y__, r7.x
mov r1.__z_, r8.x
ushr r2, r1.xyzz, l0.y
mov r3.x___, r2.x
mov r3._y__, r1.y
mov r4.x___, r1.y
mov r4._y__, r2.y
mov r5.x___, r2.y
mov r5._y__, r1.z
f16mul r6.xy__, r3.xyxx, l1.xxxx
f16fma r6.xy__, r4.xyxx, l1.yyyy, r6.xyxx
f16fma r6.xy__, r5.xyxx, l1.xxxx, r6.xyxx
iand r6.x___, r6.x, l0.z
ishl r6._y__, r6.y, l0.y
ior r6.x___, r6.x, r6.y
uav_raw_store_id(0) mem0.x___, r0.x, r6.x
endmain
end
