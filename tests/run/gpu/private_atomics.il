il_cs_2_0
; Atomics of memory that each lane has for itself.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:0,1,2,3 i32[16]:0 | FileCheck %s
; RUN: %run -t gpus -o -O0 -g 4 -l 4 %s i32[]:0,1,2,3 i32[16]:0 | FileCheck %s
; CHECK: i32[]:100,198,-10,2000005,101,200,-10,2000103,102,202,-10,2000103,103,204,-10,2000200
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(8)_stride(4)_length(32)_access(private)
dcl_literal l0, 4, 16, 2, 1
dcl_literal l1, 0, -5, 3, 100
imad r0.x, vAbsTidFlat.x, l0.x, cb1[0].x
imad r0.y, vAbsTidFlat.x, l0.y, cb1[1].x
uav_raw_load_id(11) r1.x, r0.x
uav_raw_store_id(8) mem0.x, l0.x, r1.x
uav_add_id(8) l0.x, l1.w
uav_read_sub_id(8) r2.x, l0.x, l0.w
uav_read_max_id(8) r3.x, l0.x, l1.y
uav_read_umax_id(8) r3.y, l0.x, l1.y
uav_read_min_id(8) r3.z, l0.x, l1.z
uav_read_xchg_id(8) r3.w, l0.x, l0.z
iadd r2.y, r3.x, r3.y
iadd r2.z, r3.z, r3.w
uav_read_uinc_id(8) r4.x, l0.x, l0.z
uav_read_uinc_id(8) r4.y, l0.x, r1.x
uav_read_udec_id(8) r4.z, l0.x, l1.z
uav_read_udec_id(8) r4.w, l0.x, l1.z
uav_read_cmp_xchg_id(8) r5.x, l0.x, l1.w, r1.x
uav_raw_load_id(8) r6.x, l0.x
imad r4.x, r4.x, l1.w, r4.y
imad r4.x, r4.x, l1.w, r4.z
imad r4.x, r4.x, l1.w, r4.w
iadd r2.w, r4.x, r6.x
uav_raw_store_id(11) mem0, r0.y, r2
end
