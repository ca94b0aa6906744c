il_cs_2_0
; Clients may have products with sums that round once. Then those of constants do, too, and those that have room for a
; literal.
; RUN: %run -x FmaForMad -t gpus %s u32[4]:0 u32[4]:0 | FileCheck %s
; CHECK-COUNT-2: u32[]:4290772992,679477248,692060160,0
dcl_num_thread_per_group 1
dcl_cb cb1[2]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 0x3F800001, 0x3F800001, 3
dcl_literal l1, 0x7F800000, 0x3F800001, 0x3F800003, 0x3F800000
dcl_literal l2, 0x3F800000, 0xBF800002, 0xBF800004, 5
mad r0, l0, l1, l2
uav_raw_store_id(11) mem0, cb1[0].x, r0
ixor r1, l0, cb1[1].y
mad r0, r1, l1, l2
uav_raw_store_id(11) mem0, cb1[1].x, r0
endmain
end
