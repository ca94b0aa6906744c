il_cs_2_0
; An element that a loop changes is loaded once and stored once, whatever was stored at a place known at run time only.
; RUN: %run -t gpus -g 4 -l 4 %s i32[4]:0 i32:4 | FileCheck %s
; RUN: %run -t gpus -g 4 -l 4 %s i32[4]:0 i32:0 | FileCheck --check-prefix=NEVER %s
; RUN: %run -t ilkmar -c -g 4 -l 4 %s i32[4]:0 i32:1000 | FileCheck --check-prefix=MANY %s
; CHECK: i32[]:9,7,7,7
; NEVER: i32[]:5,3,3,3
; MANY: private {{[0-5] }}
; MANY: i32[]:1005,1003,1003,1003
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_indexed_temp_array x0[8]
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 3, 4, 5, 0xFFFFFFFF
imad r0.x, vAbsTidFlat.x, l0.w, cb1[0].x
mov x0[0].x, l1.x
mov x0[1].x, l1.y
mov r1.x, vAbsTidFlat.x
mov x0[r1.x].x, l1.z
mov r2.x, cb1[1].x
whileloop
ieq r3.x, r2.x, l0.x
break_logicalnz r3.x
iadd x0[0].x, x0[0].x, l0.y
iadd r2.x, r2.x, l1.w
endloop
mov r5.x, x0[0].x
uav_raw_store_id(11) mem0.x, r0.x, r5.x
end
