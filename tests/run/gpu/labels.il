il_cs_2_0
; Branches to labels: a loop with three exits, and one out of a loop in a switch.
; RUN: %run -t gpus -g 8 -l 8 %s i32[]:1,7,30,1000,0,-1,-2,-3 | FileCheck %s
; CHECK: i32[]:11,-3,-6,0,105,102,1,0
dcl_num_thread_per_group 8
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 2, 3
dcl_literal l1, 0, 5, 10, 100
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
mov r2, l1.x
ige r3.x___, l1.x, r1.x
if_logicalnz r3.x
  inegate r5, r1
  switch r5.x
  case 0
    iadd r1.x___, r1.x, l0.z
  case 1
    whileloop
      iadd r1.x___, r1.x, l0.w
      ige r3.x___, r1.x, l0.z
      branch_logicalnz r3.x, 6
    endloop
    break
  case 2
    iadd r1.x___, r1.x, l0.w
    branch 5
  default
    mov r1.x___, l1.x
  endswitch
  branch 5
endif
label 1
 ige r3.x___, r2.x, l1.z
 branch_logicalnz r3.x, 2
 iadd r2.x___, r2.x, l0.y
 ieq r3.x___, r2.x, r1.x
 branch_logicalnz r3.x, 3
 imul r4.x___, r2.x, r2.x
 ige r3.x___, r4.x, r1.x
 branch_logicalnz r3.x, 4
 branch 1
label 2
 mov r1.x___, l1.x
 branch 5
label 3
 iadd r1.x___, r2.x, l1.z
 branch 5
label 4
 inegate r1.x___, r2.x
 branch 5
label 6
 iadd r1.x___, r1.x, l1.w
label 5
uav_raw_store_id(11) mem0.x___, r0.x, r1.x
endmain
end
