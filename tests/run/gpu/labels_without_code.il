il_cs_2_0
; Two labels that lead to each other, and do nothing: for lanes that get there, the program has ended, or the function.
; RUN: %run -t gpus -g 4 -l 4 %s i32[4]:0 | FileCheck %s
; CHECK: i32[]:4,2,1,1
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 2, 0
dcl_literal l1, 4, 4, 4, 4
imad r4.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_store_id(11) mem0.x___, r4.x, l0.y
call 1
ige r3.x, vAbsTidFlat.x, l0.z
branch_logicalz r3.x, 3
label 1
branch 2
label 2
branch 1
label 3
if_logicalnz vAbsTidFlat.x
uav_raw_store_id(11) mem0.x___, r4.x, l0.z
else
uav_raw_store_id(11) mem0.x___, r4.x, l1.x
endif
endmain
func 1
branch_logicalz vAbsTidFlat.x, 6
label 4
branch 5
label 5
branch 4
label 6
ret
endfunc
end
