il_cs_2_0
; What was stored through an index is known until something is stored through another one, whatever stands beside it.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:0,1,2,3 i32:9 | FileCheck %s
; RUN: %run -t hestel -c -g 4 -l 4 %s i32[]:0,1,2,3 i32:9 | FileCheck --check-prefix=LEFT %s
; CHECK: i32[]:618,1013,824,1017
; LEFT: private 6 in
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_indexed_temp_array x0[200]
dcl_literal l0, 4, 100, 3, 2
dcl_literal l1, 5, 6, 7, 1
imad r0.x, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x, r0.x
iadd r2.xyz_, r1.x, l1.xyz
mov x0[r1.x].xyz, r2.xyz
iand r4.x, r1.x, l1.w
if_logicalnz r4.x
mov x0[r1.x].z, l0.y
endif
iadd r3.x, x0[r1.x].x, x0[r1.x].y
iadd r3.x, r3.x, x0[r1.x].z
iand r4.x, cb1[1].x, l0.z
mov x0[r4.x].y, cb1[1].x
imad r3.x, x0[r1.x].y, l0.y, r3.x
uav_raw_store_id(11) mem0.x, r0.x, r3.x
end
