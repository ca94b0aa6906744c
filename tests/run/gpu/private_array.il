il_cs_2_0
; A write of no channels changes nothing.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:1,4,5,12 | FileCheck %s
; CHECK: i32[]:3,5,7,13
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 2, 3
dcl_literal l1, 0, 5, 10, 7
dcl_indexed_temp_array x0[8]
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
mov x0[0].xyzw, r1.x
iadd r2.x___, r1.x, l0.y
mov x0[1].xyzw, r2.x
iadd r2.x___, r2.x, l0.y
mov x0[2].xyzw, r2.x
mov x0[r1.x].____, r2
iand r5.x___, r1.x, l0.y
mov r4.xyzw, x0[r5.x + 1]
uav_raw_store_id(11) mem0.x___, r0.x, r4.y
endmain
end
