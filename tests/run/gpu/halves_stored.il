il_cs_2_0
; Halves that are stored as floats go to memory as halves: it converts them.
; RUN: %run -t gpus %s u32[]:3221240832,2080322901 u32[4]:0 | FileCheck %s
; CHECK: u32[]:1065353216,3221225472,1051369472,1199562752
; RUN: %run -t hestel -v %s u32[]:3221240832,2080322901 u32[4]:0 | FileCheck -check-prefix=CODE %s
; CODE-NOT: v_cvt_f32_f16
; CODE:     tbuffer_store_format_d16_xyzw
; CODE:     u32[]:1065353216,3221225472,1051369472,1199562752
dcl_num_thread_per_group 1
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_cb cb1[2]
dcl_literal l0, 4, 16, 0xFFFF, 2
uav_raw_load_id(11) r1.xy__, cb1[0].x
ushr r2._y_w, r1.xxyy, l0.y
mov r2.x_z_, r1.xxyy
f162f r2, r2
uav_raw_store_id(11)_buf_dfmt(32)_buf_nfmt(float) mem0, cb1[1].x, r2
endmain
end
