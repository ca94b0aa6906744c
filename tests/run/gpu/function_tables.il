il_cs_2_0
; Functions that the client chooses by tables: interface 2 and up, of which each work-item uses another one.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:0,0,0,0 | FileCheck %s
; CHECK: i32[]:1100,2101,1102,2103
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 10, 100, 1000
dcl_function_table_id(0) = {10, 11}
dcl_function_table_id(1) = {20, 21}
dcl_interface_ptr_id(2)_dynamic(0)[1][2] = {0, 1}
mov r1, vAbsTidFlat.x
fcall_id(2) vAbsTidFlat.x, 0
fcall_id(2) r0.x, 1
imad r0.x, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_store_id(11) mem0.x, r0.x, r1.x
endmain
func 10
mov r0, vAbsTidFlat.x
ret
endfunc
func 11
iadd r1, r1, l0.w
iadd r1, r1, l0.z
ret
endfunc
func 20
mov r0, vAbsTidFlat.x
ret
endfunc
func 21
iadd r1, r1, l0.w
iadd r1, r1, l0.w
iadd r1, r1, l0.z
ret
endfunc
end
