il_cs_2_0
; Formats in private memory: an element takes its own bytes, and each dword of it is one access.
; RUN: %run -t gpus %s u32[4]:0 i32[4]:0 i32[4]:0 | FileCheck %s
; CHECK:      u32[]:4286595072,65535,4294836226,0
; CHECK-NEXT: i32[]:-1,1,-2,3
; CHECK-NEXT: i32[]:64,128,0,0
dcl_num_thread_per_group 1
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(8)_stride(4)_length(64)_access(private)
dcl_literal l0, 0.0, 0.25, 0.5, 1.0
dcl_literal l1, 0, 4, 1, 0
dcl_literal l2, -1, 0, 2, -2
dcl_literal l3, -1, 1, -2, 3
dcl_literal l4, 16, 0, 0, 0
mov r5, l1.w
uav_raw_store_id(8)_buf_dfmt(8_8_8_8)_buf_nfmt(unorm) mem0, l1.x, l0
uav_raw_store_id(8)_buf_dfmt(16_16_16_16)_buf_nfmt(sint) mem0, l1.y, l2
uav_raw_load_id(8) r5.xyz_, l1.x
uav_raw_store_id(11) mem0, cb1[0].x, r5
uav_raw_store_id(8)_buf_dfmt(16_16_16_16)_buf_nfmt(sint) mem0, l4.x, l3
uav_raw_load_id(8)_buf_dfmt(16_16_16_16)_buf_nfmt(sint) r5, l4.x
uav_raw_store_id(11) mem0, cb1[1].x, r5
mov r5, l1.w
uav_raw_load_id(8)_buf_dfmt(8_8)_buf_nfmt(uint) r5.xy__, l1.z
uav_raw_store_id(11) mem0, cb1[2].x, r5
endmain
end
