il_cs_2_0
; Odd lanes call a function that reads lane 2 and writes to it, though that one doesn't come there.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:7,5,3,2 | FileCheck %s
; RUN: %run -t gpus -o -fsc-keep-calls -g 4 -l 4 %s i32[]:7,5,3,2 | FileCheck %s
; CHECK: i32[]:7,11,100,8
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 1, 4, 100
dcl_literal l1, 2, 0, 0, 0
imad r0.x, vAbsTidFlat.x, l0.z, cb1[0].x
uav_raw_load_id(11) r1.x, r0.x
iadd r4.x, r1.x, l0.y
iand r2.x, vAbsTidFlat.x, l0.y
if_logicalnz r2.x
call 2
endif
uav_raw_store_id(11) mem0.x, r0.x, r1.x
endmain
func 1
readlane r3.x, r4.x, l1.x
writelane r1.x, l0.w, l1.x
ret
endfunc
func 2
call 1
iadd r1.x, r1.x, r3.x
if_logicalz r3.x
call 1
endif
iadd r1.x, r1.x, l1.x
ret
endfunc
end
