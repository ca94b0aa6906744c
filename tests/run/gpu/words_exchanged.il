il_cs_2_0
; Two words are exchanged at once, each where the new one isn't 0; counters wrap. Accesses behind see what they left.
; RUN: %run -t ilkmar %s u32[]:0,7,0,0 u32[4]:0 u32[4]:0 | FileCheck %s
; RUN: %run -t hestel %s u32[]:0,7,0,0 u32[4]:0 u32[4]:0 | FileCheck %s
; CHECK:      u32[]:5,6,5,7
; CHECK-NEXT: u32[]:5,12,0,7
; CHECK-NEXT: u32[]:0,7,5,12
dcl_num_thread_per_group 1
dcl_lds_id(1) 64
dcl_gds_id(1) 64
dcl_cb cb1[3]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 8, 5, 6, 12
mov r9, cb1[0].x
uav_raw_load_id(11) r1, r9.x
lds_store_id(1) l0.x, l0.y
lds_store_id(1) l0.w, l0.z
lds_condxchg32_rtn_b64_id(1) r2.xy__, l0.x, r1
lds_load_id(1) r2.__z_, l0.x
lds_load_id(1) r2.___w, l0.w
uav_raw_store_id(11) mem0, r9.x, r2
lds_wrap_rtn_b32_id(1) r3.x___, l0.x, r1.y, r1.y
lds_load_id(1) r3._y__, l0.x
lds_wrap_rtn_b32_id(1) r4.x___, l0.x, r1.y, r1.y
lds_load_id(1) r3.__z_, l0.x
lds_load_id(1) r3.___w, l0.w
uav_raw_store_id(11) mem0, cb1[1].x, r3
gds_store_id(1) l0.x, r1.x
gds_store_id(1) l0.w, l0.y
gds_condxchg32_rtn_b64_id(1) r5, l0.x, r1
gds_load_id(1) r3.x___, l0.x
gds_load_id(1) r3._y__, l0.w
gds_store_id(1) l0.x, l0.y
gds_wrap_rtn_b32_id(1) r3.__z_, l0.x, r1.y, r1.y
gds_load_id(1) r3.___w, l0.x
uav_raw_store_id(11) mem0, cb1[2].x, r3
endmain
end
