il_cs_2_0
; What a loop's first round would read of an array that nobody has written yet, had its if not become a choice, is read
; from no register.
; RUN: %run -t gpus -g 4 -l 4 %s i32[4]:0 i32:4 | FileCheck %s
; CHECK: i32[]:12,19,24,6
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_indexed_temp_array x0[8]
dcl_literal l0, 0, 1, 3, 4
imad r0.x, vAbsTidFlat.x, l0.w, cb1[0].x
mov r2.x, l0.x
mov r5.x, l0.x
whileloop
ige r3.x, r2.x, cb1[1].x
break_logicalnz r3.x
ilt r3.x, vAbsTidFlat.x, r2.x
if_logicalnz r3.x
imul r4.x, x0[2].x, l0.z
iadd r5.x, r5.x, r4.x
endif
iadd x0[2].x, r2.x, vAbsTidFlat.x
iadd r2.x, r2.x, l0.y
endloop
mov r1.x, vAbsTidFlat.x
mov x0[r1.x].x, r5.x
mov r5.x, x0[r1.x].x
iadd r5.x, r5.x, x0[2].x
uav_raw_store_id(11) mem0.x, r0.x, r5.x
end
