il_cs_2_0
; Memory that all groups share: regions, atomics, counters.
; RUN: %run -t gpus -g 128 -l 64 %s i32[128]:0 i32[8]:0 | FileCheck %s
; Each thread draws a number of its own from a counter; the second buffer shows what the last group sees.
; CHECK: i32[]:0,1,2,3,{{.*}},126,127
; CHECK-NEXT: i32[]:128,8128,7,64,0,0,0,0
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_gds_id(1) 64
dcl_gds_id(2) 64
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 8, 12, 64, 7
append_buf_alloc_id(3) r1.x
imad r0.x___, vAbsTidFlat.x, l0.w, cb1[0].x
uav_raw_store_id(11) mem0.x___, r0.x, r1.x
gds_add_id(2) l0.x, l0.y
gds_add_id(2) l0.w, r1.x
gds_store_id(1) l0.x, l1.w
gds_load_id(1) r2.x, l0.x
gds_read_xor_id(1) r3.x, l0.w, l0.x
gds_load_id(2) r4.x, l0.x
gds_load_id(2) r4._y, l0.w
mov r4.__z_, r2.x
append_buf_consume_id(3) r5.x
append_buf_alloc_id(3) r5.x
mov r4.___w, l1.z
uav_raw_store_id(11) mem0, cb1[1].x, r4
endmain
end
