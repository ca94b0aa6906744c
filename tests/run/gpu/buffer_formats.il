il_cs_2_0
; Accesses that name a format: each channel has it.
; RUN: %run -t gpus %s u32[]:1,2,3,4 u32[4]:9,9,9,9 | FileCheck %s
; CHECK:      u32[]:1,2,3,4
; CHECK-NEXT: u32[]:9,2,3,9
dcl_num_thread_per_group 1
dcl_cb cb1[2]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
uav_raw_load_id(11)_buf_dfmt(32)_buf_nfmt(uint) r0, cb1[0].x
uav_raw_store_id(11)_buf_dfmt(32)_buf_nfmt(uint) mem0._yz_, cb1[1].x, r0
endmain
end
