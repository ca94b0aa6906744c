il_cs_2_0
; All cases continue, but for who leaves the switch from inside an if.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:1,2,0,12 | FileCheck %s
; CHECK: i32[]:3,3,0,3
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 2, 3
dcl_literal l1, 0, 5, 10, 7
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
mov r3.x___, l1.x
mov r31.x, l1.x
whileloop
ige r20.x, r31.x, l0.w
break_logicalnz r20.x
iadd r31.x, r31.x, l0.y
switch l1.x
case 0
break_logicalnz r1.x
case 1
default
continue
endswitch
if_logicalnz r1.x
iadd r3.x, r3.x, l0.y
endif
endloop
uav_raw_store_id(11) mem0.x___, r0.x, r3.x
endmain
end
