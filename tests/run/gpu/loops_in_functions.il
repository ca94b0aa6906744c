il_cs_2_0
; A loop that counts calls a function that counts, too, in a program with labels.
; RUN: %run -t gpus -g 4 -l 4 %s i32[4]:0 | FileCheck %s
; CHECK: i32[]:9,9,9,9
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 0, 0
dcl_literal l1, 3, 0, 1, 0
mov r3, l0.z
loop l1
  call 1
endloop
branch 7
label 7
imad r4.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_store_id(11) mem0.x___, r4.x, r3.x
endmain
func 1
loop l1
  iadd r3, r3, l0.y
endloop
ret
endfunc
end
