il_cs_2_0
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:1,4,5,12 | FileCheck %s
; CHECK: i32[]:0,6,6,42
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 2, 3
dcl_literal l1, 0, 5, 10, 7
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
mov r3.x___, l1.x
mov r4.x___, l1.x
whileloop
  ige r2.x___, r3.x, r1.x
  if_logicalnz r2.x
    break
  endif
  iadd r3.x___, r3.x, l0.y
  iand r5.x___, r3.x, l0.y
  if_logicalnz r5.x
    continue
  endif
  iadd r4.x___, r4.x, r3.x
endloop
uav_raw_store_id(11) mem0.x___, r0.x, r4.x
endmain
end
