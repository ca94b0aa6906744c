il_cs_2_0
; A loop that only reads an array loads what lies at a known place once, whatever else it reads there.
; RUN: %run -t gpus -g 4 -l 4 %s i32[4]:0 i32:4 | FileCheck %s
; RUN: %run -t ilkmar -c -g 4 -l 4 %s i32[4]:0 i32:100 | FileCheck --check-prefix=ONCE %s
; CHECK: i32[]:24,17,21,21
; ONCE: private 204 in 800
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_indexed_temp_array x0[200]
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 3, 4, 5, 0xFFFFFFFF
imad r0.x, vAbsTidFlat.x, l0.w, cb1[0].x
mov r2.x, cb1[1].x
whileloop
break_logicalz r2.x
mov x0[r2.x].x, l0.x
iadd r2.x, r2.x, l1.w
endloop
mov x0[0].x, l1.x
mov x0[1].x, l1.y
mov r1.x, vAbsTidFlat.x
mov x0[r1.x].x, l1.z
mov r2.x, cb1[1].x
mov r5.x, l0.x
whileloop
break_logicalz r2.x
iadd r5.x, r5.x, x0[0].x
iadd r5.x, r5.x, x0[r2.x].x
iadd r2.x, r2.x, l1.w
endloop
uav_raw_store_id(11) mem0.x, r0.x, r5.x
end
