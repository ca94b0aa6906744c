; A comment may stand in front.

il_cs_2_0
; Halves with a sign and a size, and the direction of nothing.
; RUN: %run -t gpus %s u32[4]:0 f32[]:0,0,0,7,1,2,3,4 | FileCheck %s
; CHECK:      u32[]:48128,48128,15360,15360
; CHECK-NEXT: f32[]:0,0,0,7,0,0,0,4
dcl_num_thread_per_group 1
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 16, 0, 0, 0
dcl_literal l1, 0xBC00, 0xBC00, 0xBC00, 0xBC00
dcl_literal l2, 0, 0, 0, 0
dcl_literal l3, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF
f16add r1, l1_abs_neg(xy), l2
iand r1, r1, l3
uav_raw_store_id(11) mem0, cb1[0].x, r1
mov r2, cb1[1].x
uav_raw_load_id(11) r0, r2.x
nrm_precise_zeroop(zero) r1.xyz_, r0
iadd r2, r2, l0.x
uav_raw_store_id(11) mem0.xyz_, r2.x, r1
endmain
end
