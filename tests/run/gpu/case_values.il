il_cs_2_0
; RUN: %run -t gpus -g 5 -l 5 %s u32[]:0,4294967295,2147483648,5,4294967294 | FileCheck %s
; CHECK: u32[]:9,1,2,3,9
dcl_num_thread_per_group 5
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 4, 1, 2, 3
dcl_literal l1, 9, 0, 0, 0
imad r0.x, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(0) r1.x, r0.x
switch r1.x
  case 4294967295
    mov r2.x, l0.y
    break
  case 2147483648
    mov r2.x, l0.z
    break
  case 5
    mov r2.x, l0.w
    break
  default
    mov r2.x, l1.x
endswitch
uav_raw_store_id(0) mem0.x, r0.x, r2.x
endmain
end
