il_cs_2_0
; A store of several dwords writes the channels that its destination names.
; RUN: %run -t gpus -g 2 -l 2 %s f32[4]:9,9,9,9 | FileCheck %s
; CHECK: f32[]:1,-1,-2,16
dcl_num_thread_per_group 2
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_struct_lds_id(1) 16, 2
dcl_literal l0, 0, 1, 4, 8
dcl_literal l1, 0x3f800000, 0xbf800000, 0x40000000, 0x41800000
mov r0.x, vTidInGrp0.x
lds_store_vec_id(1) mem, r0.x, l0.x, l1
lds_store_vec_id(1) mem.__z_, r0.x, l0.x, l1_neg(xyzw)
fence_threads_lds
ixor r0.x, r0.x, l0.y
lds_load_vec_id(1) r1, r0.x, l0.x
uav_raw_store_id(11) mem0.xyzw, cb1[0].x, r1
endmain
end
