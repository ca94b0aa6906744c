il_cs_2_0
; Twelve buffers are read and written, each through a descriptor of its own: that is loaded once, also where a loop reads them.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:1,2,3,4 | FileCheck %s
; RUN: for c in deverel orbeck hestel; do %run -c -t $c -g 4 -l 4 %s i32[]:1,2,3,4; done | FileCheck --check-prefix=FEW %s
; CHECK: i32[]:
; FEW-COUNT-3: accesses: {{.*}} scalar 13,
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_literal l0, 4, 0, 1, 1000
dcl_raw_uav_id(0)
dcl_raw_uav_id(1)
dcl_raw_uav_id(2)
dcl_raw_uav_id(3)
dcl_raw_uav_id(4)
dcl_raw_uav_id(5)
dcl_raw_uav_id(6)
dcl_raw_uav_id(7)
dcl_raw_uav_id(8)
dcl_raw_uav_id(9)
dcl_raw_uav_id(10)
dcl_raw_uav_id(11)
imad r0.x, vTidInGrp0.x, l0.x, cb1[0].x
mov r0.y, l0.y
mov r0.z, l0.y
whileloop
ige r0.w, r0.z, l0.w
break_logicalnz r0.w
uav_raw_load_id(0) r1.x, r0.x
iadd r0.y, r0.y, r1.x
uav_raw_load_id(1) r1.x, r0.x
iadd r0.y, r0.y, r1.x
uav_raw_load_id(2) r1.x, r0.x
iadd r0.y, r0.y, r1.x
uav_raw_load_id(3) r1.x, r0.x
iadd r0.y, r0.y, r1.x
uav_raw_load_id(4) r1.x, r0.x
iadd r0.y, r0.y, r1.x
uav_raw_load_id(5) r1.x, r0.x
iadd r0.y, r0.y, r1.x
uav_raw_load_id(6) r1.x, r0.x
iadd r0.y, r0.y, r1.x
uav_raw_load_id(7) r1.x, r0.x
iadd r0.y, r0.y, r1.x
uav_raw_load_id(8) r1.x, r0.x
iadd r0.y, r0.y, r1.x
uav_raw_load_id(9) r1.x, r0.x
iadd r0.y, r0.y, r1.x
uav_raw_load_id(10) r1.x, r0.x
iadd r0.y, r0.y, r1.x
uav_raw_load_id(11) r1.x, r0.x
iadd r0.y, r0.y, r1.x
iadd r0.z, r0.z, l0.z
endloop
uav_raw_store_id(0) mem0.x, r0.x, r0.y
uav_raw_store_id(1) mem0.x, r0.x, r0.y
uav_raw_store_id(2) mem0.x, r0.x, r0.y
uav_raw_store_id(3) mem0.x, r0.x, r0.y
uav_raw_store_id(4) mem0.x, r0.x, r0.y
uav_raw_store_id(5) mem0.x, r0.x, r0.y
uav_raw_store_id(6) mem0.x, r0.x, r0.y
uav_raw_store_id(7) mem0.x, r0.x, r0.y
uav_raw_store_id(8) mem0.x, r0.x, r0.y
uav_raw_store_id(9) mem0.x, r0.x, r0.y
uav_raw_store_id(10) mem0.x, r0.x, r0.y
uav_raw_store_id(11) mem0.x, r0.x, r0.y
endmain
end
