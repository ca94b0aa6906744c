il_cs_2_0
; RUN: %run -t gpus -g 128 -l 64 %s i32[]:$(seq -s, 0 127) | FileCheck %s
; CHECK: i32[]:63,62,61,60,{{.*}},2,1,0,127,126,125,{{.*}},65,64
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 2, 3
dcl_literal l1, 0, 5, 10, 7
dcl_lds_id(1) 256
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
imul r2.x___, vTidInGrpFlat.x, l0.x
lds_store_id(1) r2.x, r1.x
fence_threads_lds
dcl_literal l2, 252, 0, 0, 0
inegate r3.x___, r2.x
iadd r3.x___, r3.x, l2.x
lds_load_id(1) r4.x___, r3.x
uav_raw_store_id(11) mem0.x___, r0.x, r4.x
endmain
end
