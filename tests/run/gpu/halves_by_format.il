il_cs_2_0
; Floats of which a program only makes halves are loaded as halves, when the client wants that. Integers aren't.
; RUN: %run -t gpus %s f32[]:1,-2,0.5,65504 u32[4]:0 u32[4]:0 f32[4]:0 | FileCheck %s
; RUN: %run -t hestel -v -x COMBINE_BUFFER_AND_CVT %s f32[]:1,-2,0.5,65504 u32[4]:0 u32[4]:0 f32[4]:0 | FileCheck --check-prefixes=CODE,CHECK %s
; CODE-NOT: v_cvt
; CODE:     tbuffer_load_format_d16_xyzw
; CODE-NOT: v_cvt
; CODE:     tbuffer_load_format_xyzw
; CODE:     v_cvt_f16_f32
; CHECK:      f32[]:1,-2,0.5,65504
; CHECK-NEXT: u32[]:15360,49152,14336,31743
; CHECK-NEXT: u32[]:15360,49152,14336,31743
; CHECK-NEXT: f32[]:1,-2,0.5,65504
; Those that become floats again have never been halves, when the client allows that.
; RUN: %run -t hestel -v -x CAN_REMOVE_F32_F16_F32 %s f32[]:1,-2,0.5,65504 u32[4]:0 u32[4]:0 f32[4]:0 | FileCheck --check-prefix=KEPT %s
; KEPT-NOT: v_cvt_f32_f16
; KEPT:     s_endpgm
; KEPT:     f32[]:1,-2,0.5,65504{{$}}
dcl_num_thread_per_group 1
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
uav_raw_load_id(11)_buf_dfmt(32)_buf_nfmt(float) r0, cb1[0].x
f2f16_near r0, r0
uav_raw_store_id(11) mem0, cb1[1].x, r0
uav_raw_load_id(11)_buf_dfmt(32)_buf_nfmt(uint) r0, cb1[0].x
f2f16_near r0, r0
uav_raw_store_id(11) mem0, cb1[2].x, r0
uav_raw_load_id(11)_buf_dfmt(32)_buf_nfmt(float) r0, cb1[0].x
f2f16_near r0, r0
f162f r0, r0
uav_raw_store_id(11) mem0, cb1[3].x, r0
endmain
end
