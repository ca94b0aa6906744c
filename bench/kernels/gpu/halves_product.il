il_cs_2_0
; -g 64 -l 64 u32[64]:0 u32[2048]:1 u32[2048]:1
; The sum of products of two rows of 64 halves, those with even and with odd places each on their own until the end.
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_cb cb1[3]
dcl_literal l0, 4, 16, 0xFFFF, 128
dcl_literal l1, 0, 8, 1, 0
imul r0.x___, vAbsTidFlat.x, l0.x
iadd r0.x___, r0.x, cb1[0].x
imul r0._y__, vAbsTidFlat.x, l0.w
iadd r0.__z_, r0.y, cb1[2].x
iadd r0._y__, r0.y, cb1[1].x
mov r1, l1.x
mov r2.x___, l1.y
whileloop
  break_logicalz r2.x
  uav_raw_load_id(0) r3, r0.y
  uav_raw_load_id(0) r4, r0.z
  ushr r5, r3, l0.y
  ushr r6, r4, l0.y
  f16fma r1.x___, r3.x, r4.x, r1.x
  f16fma r1._y__, r5.x, r6.x, r1.y
  f16fma r1.x___, r3.y, r4.y, r1.x
  f16fma r1._y__, r5.y, r6.y, r1.y
  f16fma r1.x___, r3.z, r4.z, r1.x
  f16fma r1._y__, r5.z, r6.z, r1.y
  f16fma r1.x___, r3.w, r4.w, r1.x
  f16fma r1._y__, r5.w, r6.w, r1.y
  iadd r0._yz_, r0.yyzz, l0.y
  inegate r7.x___, l1.z
  iadd r2.x___, r2.x, r7.x
endloop
f16add r1.x___, r1.x, r1.y
uav_raw_store_id(0) mem0.x___, r0.x, r1.x
endmain
end
