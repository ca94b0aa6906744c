il_cs_2_0
; Four sums of differences, each added to its own: bytes that are 0 in the second source don't count.
; RUN: %run -t ilkmar %s u32[]:1000,2000,3000,4000 | FileCheck %s
; RUN: %run -t hestel %s u32[]:1000,2000,3000,4000 | FileCheck %s
; CHECK: u32[]:1377,2291,3189,4111
dcl_num_thread_per_group 1
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0x9ABCDEF0, 0x12345678, 0x40005060, 1
mov r2, cb1[0].x
uav_raw_load_id(11) r1, r2.x
iadd r1.x___, r1.x, l0.w
iadd r1._y__, r1.y, l0.w
iadd r1.__z_, r1.z, l0.w
iadd r1.___w, r1.w, l0.w
mqsad_u32_u8 r0, l0.xyxy, l0.z, r1
uav_raw_store_id(11) mem0, r2.x, r0
endmain
end
