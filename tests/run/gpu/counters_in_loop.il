il_cs_2_0
; Counters that the program chooses: in an unrolled loop each has its own offset.
; RUN: %run -t gpus -g 128 -l 64 %s i32[128]:0 | FileCheck %s
; CHECK: i32[]:0,{{.*}},0,192,{{.*}},192
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_gds_id(1) 64
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 8, 12, 64, 7
mov r0.x, l0.y
mov r5.x, l0.x
whileloop
 uge r1.x, r0.x, l0.w
 break_logicalnz r1.x
 gds_append r2.x, r0.x
 iadd r5.x, r5.x, r2.x
 iadd r0.x, r0.x, l0.y
endloop
imad r0.x___, vAbsTidFlat.x, l0.w, cb1[0].x
uav_raw_store_id(11) mem0.x___, r0.x, r5.x
endmain
end
