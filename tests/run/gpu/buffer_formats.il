il_cs_2_0
; Accesses that name a format: each channel has it, and the others keep what they have.
; RUN: %run -t gpus %s u32[]:1,2,3,4 u32[4]:9,9,9,9 u32[]:4294967295,4294967295 u32[1]:0 | FileCheck %s
; CHECK:      u32[]:1,2,3,4
; CHECK-NEXT: u32[]:9,2,3,9
; CHECK-NEXT: u32[]:131073,4294901763
; CHECK-NEXT: u32[]:393214
dcl_num_thread_per_group 1
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0xFFFE, 5, 0, 0        ; -2 in 16 bits
uav_raw_load_id(11)_buf_dfmt(32)_buf_nfmt(uint) r0, cb1[0].x
uav_raw_store_id(11)_buf_dfmt(32)_buf_nfmt(uint) mem0._yz_, cb1[1].x, r0
uav_raw_store_id(11)_buf_dfmt(16_16)_buf_nfmt(uint) mem0.xyz_, cb1[2].x, r0
uav_raw_store_id(11)_buf_dfmt(16_16)_buf_nfmt(sint)_d16 mem0.xy, cb1[3].x, l0
endmain
end
