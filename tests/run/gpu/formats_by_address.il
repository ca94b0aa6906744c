il_cs_2_0
; Formats at addresses of 64 bits.
; RUN: %run -t gpus %s u32[]:4286595072,1,2,3 u32[4]:0 | FileCheck %s
; CHECK:      u32[]:4286595072,1,2,3
; CHECK-NEXT: u32[]:0,64,128,255
dcl_num_thread_per_group 1
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 255.0, 255.0, 255.0, 255.0
mov r2, cb1[0]
uav_raw_load_id(0)_addr(64)_buf_dfmt(8_8_8_8)_buf_nfmt(unorm) r0, r2
mul r0, r0, l0
round_nearest r0, r0
ftoi r0, r0
uav_raw_store_id(11) mem0, cb1[1].x, r0
endmain
end
