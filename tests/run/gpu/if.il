il_cs_2_0
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:1,4,5,12 | FileCheck %s
; CHECK: i32[]:11,14,10,24
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 2, 3
dcl_literal l1, 0, 5, 10, 7
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
ilt r2.x___, r1.x, l1.y
if_logicalnz r2.x
  iadd r1.x___, r1.x, l1.z
else
  imul r1.x___, r1.x, l0.z
endif
uav_raw_store_id(11) mem0.x___, r0.x, r1.x
endmain
end
