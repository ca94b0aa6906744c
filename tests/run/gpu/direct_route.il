il_cs_2_0
; Registers that one block writes and others read, channel by channel: around a loop, and behind arms of ifs. A copied double
; may exchange its own halves.
; RUN: %run -t gpus -x DirectRoute -g 4 -l 4 %s i32[]:1,4,5,12 | FileCheck %s
; CHECK: i32[]:1006,1024,1034,1160
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 1000, 5
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
mov r2, l0.wyzx
mov r3._y__, r2.y
whileloop
  ige r3.x___, r3.y, r1.x
  if_logicalnz r3.x
    break
  endif
  iadd r3._y__, r3.y, l0.y
  if_logicalnz r3.x
    mov r2.x___, l0.x
  else
    iadd r2.xy__, r2.yx, r3.y
  endif
endloop
dmov r2.__zw, r2.wzxx
iadd r2.x___, r2.x, r2.y
iadd r2.x___, r2.x, r2.w
uav_raw_store_id(11) mem0.x___, r0.x, r2.x
endmain
end
