il_cs_2_0
; Constants that the program holds itself, by number and by register: behind the last one, and in front of the first, are
; zeros. Arrays that a function declares later are others.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:-1,0,1,2 i32[16]:9 | FileCheck %s
; CHECK: i32[]:4,0,0,0,4,1,2,3,4,5,6,0,4,0,0,0
dcl_num_thread_per_group 4
dcl_cb cb1[2]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_immed_cbcount = 7 1 2 3 4 5 6 0
dcl_literal l0, 4, 16, 3, 0
imad r0.x, vAbsTidFlat.x, l0.x, cb1[0].x
imad r0.y, vAbsTidFlat.x, l0.y, cb1[1].x
uav_raw_load_id(11) r1.x, r0.x
mov r2, icb[r1.x].wxyz
call 1
uav_raw_store_id(11) mem0, r0.y, r2
endmain
func 1
dcl_indexed_temp_array x0[4]
iand r3.x, r1.x, l0.z
mov x0[r3.x], icb[0].w
mov r2.x, x0[r3.x]
mov r2._yzw, icb[r1.x].wxyz
ret
endfunc
end
