il_cs_2_0
; A loop goes through the end of an if, and lanes enter it there, too: it has one way in all the same.
; RUN: %run -t gpus -g 4 -l 4 %s i32[4]:0 | FileCheck %s
; CHECK: i32[]:23,24,2,3
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 2, 10
dcl_literal l1, 20, 20, 20, 20
imad r4.x___, vAbsTidFlat.x, l0.x, cb1[0].x
mov r2, vAbsTidFlat.x
if_logicalnz r2.x
  ige r3.x___, r2.x, l0.z
  branch_logicalz r3.x, 3
  branch 4
  label 2
  iadd r2.x___, r2.x, l0.w
endif
label 3
iadd r2.x___, r2.x, l0.y
ige r3.x___, r2.x, l1.x
branch_logicalz r3.x, 2
label 4
uav_raw_store_id(11) mem0.x___, r4.x, r2.x
endmain
end
