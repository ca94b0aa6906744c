il_cs_2_0
; Two halves from memory are loaded into one register, unless the client forbids that: then an instruction joins them.
; RUN: %run -t gpus %s u32[]:1006647296,0 | FileCheck %s
; CHECK: u32[]:1006647296,1073757440
; RUN: %run -t hestel -v %s u32[]:1006647296,0 | FileCheck -check-prefix=CODE %s
; CODE:      buffer_load_ushort
; CODE:      buffer_load_short_d16_hi
; CODE-NOT:  v_p{{[ae]}}
; CODE:      v_pk_mul_f16
; CODE-NOT:  v_p{{[ae]}}
; CODE:      v_pk_add_f16
; CODE-NOT:  v_p{{[ae]}}
; CODE:      u32[]:1006647296,1073757440
; RUN: %run -t hestel -x SCOption_HESTEL_DISABLE_D16_HI -v %s u32[]:1006647296,0 | FileCheck -check-prefix=APART %s
; APART-COUNT-2: buffer_load_ushort
; APART:         v_pack_b32_f16
; APART:         v_pk_mul_f16
; APART:         v_pk_add_f16
; APART:         u32[]:1006647296,1073757440
dcl_num_thread_per_group 1
dcl_raw_uav_id(0)
dcl_cb cb1[1]
dcl_literal l0, 4, 16, 0xFFFF, 2
dcl_literal l1, 0x3E00, 0x3800, 0, 0
iadd r0.x___, cb1[0].x, l0.w
iadd r0._y__, cb1[0].x, l0.x
uav_ushort_load_id(0) r1.x___, cb1[0].x
uav_ushort_load_id(0) r1._y__, r0.x
f16mul r1.xy__, r1.xyxx, l1.xxxx
f16add r1.xy__, r1.xyxx, l1.yyyy
iand r2.x___, r1.x, l0.z
ishl r2._y__, r1.y, l0.y
ior r2.x___, r2.x, r2.y
uav_raw_store_id(0) mem0.x___, r0.y, r2.x
endmain
end
