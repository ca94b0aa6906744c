il_cs_2_0
; Atomics on an arena have a mark where others announce a word: whoever rearranges the program must know.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:1,2 | FileCheck %s
; CHECK: i32[]:5,6
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_arena_uav_id(8)
dcl_literal l0, 1, 4, 2, 0
uav_add_id(8)_arena cb1[0].x, l0.x
iadd r0.x, cb1[0].x, l0.y
ige r1.x, vAbsTidFlat.x, l0.z
branch_logicalz r1.x, 1
uav_read_add_id(8)_arena r2.x, r0.x, l0.z
label 1
uav_add_id(8)_arena r0.x, l0.w
uav_read_umax_id(8)_arena r2.x, r0.x, l0.x
endmain
end
