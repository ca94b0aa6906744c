il_cs_2_0
; So many bytes of local memory for each thread, of which the program tells the number later.
; RUN: %run -t gpus %s i32[1]:0 | FileCheck %s
; CHECK: i32[]:5
dcl_lds_size_per_thread 4
dcl_max_thread_per_group 64
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 5, 0, 0
lds_store_vec_id(0) mem.x, l0.x, l0.x, l0.y
lds_load_vec_id(0) r0.x, l0.x, l0.x
uav_raw_store_id(11) mem0.x___, cb1[0].x, r0.x
endmain
end
