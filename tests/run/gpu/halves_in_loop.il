il_cs_2_0
; Two sums of products run through a loop side by side, in one register. Then each half becomes a word, some by way of an if.
; RUN: %run -t gpus -g 2 -l 2 %s u32[]:1006647296,1073757184,1006648320,1140867072,1006647296,1006647296,1073757184,1006648320 u32[8]:0 i32:4 | FileCheck %s
; CHECK: u32[]:18976,20288,19872,21184,20064,21344,19872,21184
; RUN: %run -t hestel -v -g 2 -l 2 %s u32[]:1006647296,1073757184,1006648320,1140867072,1006647296,1006647296,1073757184,1006648320 u32[8]:0 i32:4 | FileCheck -check-prefix=CODE %s
; CODE:      buffer_load_dword
; CODE-NOT:  v_mov_b32 {{.*}}sel
; CODE:      v_pk_fma_f16
; CODE-NEXT: v_pk_add_f16
; CODE:      s_cbranch
dcl_num_thread_per_group 2
dcl_raw_uav_id(0)
dcl_cb cb1[3]
dcl_literal l0, 4, 16, 0xFFFF, 8
dcl_literal l1, 0, 0x3C00, 1, 0x4000
imul r0.x___, vAbsTidFlat.x, l0.x
iadd r0.x___, r0.x, cb1[0].x
imul r0._y__, vAbsTidFlat.x, l0.y
iadd r0._y__, r0.y, cb1[1].x
mov r1, l1.y
mov r2.x___, cb1[2].x
whileloop
  break_logicalz r2.x
  uav_raw_load_id(0) r3.x___, r0.x
  ushr r3._y__, r3.x, l0.y
  f16fma r1.xy__, r3.xyxx, r3.xyxx, r1.xyxx
  f16add r1.xy__, r1.xyxx, l1.yyyy
  iadd r0.x___, r0.x, l0.x
  inegate r7.x___, l1.z
  iadd r2.x___, r2.x, r7.x
endloop
f16add r4.xy__, r1.xyxx, l1.ywyy
if_logicalnz vAbsTidFlat.x
  f16mul r4.xy__, r4.xyxx, l1.wwww
  f16add r4.xy__, r4.xyxx, l1.yyyy
endif
f16mul r4.__zw, r1.xxxy, l1.wwww
uav_raw_store_id(0) mem0, r0.y, r4
endmain
end
