; Bytes that are only copied wait in both halves of a register.
; RUN: %run -t gpus -g 1 -l 1 %s u32[]:0x04030201,0 | FileCheck %s
; RUN: %run -t hestel -v -g 1 -l 1 %s u32[]:0x04030201,0 | FileCheck --check-prefix=CODE %s
; CHECK: u32[]:67305985,513
; CODE:     buffer_load_ubyte_d16_hi
; CODE:     buffer_store_byte_d16_hi
il_cs_2_0
dcl_num_thread_per_group 1
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 1, 2, 3, 4
iadd r0, cb1[0].x, l0
uav_ubyte_load_id(0) r1.x, cb1[0].x
uav_ubyte_load_id(0) r2.x, r0.x
iadd r3.x, r0.w, l0.x
uav_byte_store_id(0) mem0.x, r0.w, r1.x
uav_byte_store_id(0) mem0.x, r3.x, r2.x
endmain
end
