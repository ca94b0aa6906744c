il_cs_2_0
; Functions may declare the same array with different sizes: it has the largest.
; RUN: %run -t gpus %s i32[]:0,7,8,0 i32[4]:0 | FileCheck %s
; CHECK:      i32[]:0,7,8,0
; CHECK-NEXT: i32[]:5,5,5,3
dcl_num_thread_per_group 1
dcl_cb cb1[2]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_indexed_temp_array x1[8]
dcl_literal l0, 3, 5, 1, 0
uav_raw_load_id(11) r1, cb1[0].x
mov x1[r1.x], l0.xxxx
mov x1[r1.y], l0.xxxx
call 1
call 2
mov r0.w, x1[r1.x]
uav_raw_store_id(11) mem0, cb1[1].x, r0
endmain
func 1
dcl_indexed_temp_array x0[1]
mov x0[r1.x], l0
ret
endfunc
func 2
dcl_indexed_temp_array x0[8]
mov r2, r1.xxxx
whileloop
ige r3, r2.x, r1.z
break_logicalnz r3.x
mov x0[r2.x], l0.yyyy
iadd r2, r2, l0.zzzz
endloop
mov r0.xyz, x0[r1.y]
ret
endfunc
end
