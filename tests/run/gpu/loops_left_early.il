il_cs_2_0
; A loop's counter is its own again when a loop inside of it is left by a jump, or by a function's return.
; RUN: %run -t gpus -g 4 -l 4 %s i32[16]:0 | FileCheck %s
; RUN: grep -v '^ *label\|^ *branch' %s >%t && %run -t gpus -g 4 -l 4 %t i32[16]:0 | FileCheck %s
; RUN: %run -t gpus -x SelectiveInline -g 4 -l 4 %t i32[16]:0 | FileCheck %s
; CHECK: i32[]:1,2,3,9,1,2,3,9,1,2,3,9,1,2,3,9
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_indexed_temp_array x0[15]
dcl_literal l0, 0, 1, 9, 16
def i0, 3, 10, 2, 0
def i1, 5, 3, 1, 0
mov r1, l0.x
mov x0[3], l0.z
loop i0
  call 1
  loop i1
    ieq r4.x, r1.x, vTidInGrpFlat.x
    branch_logicalnz r4.x, 5
  endloop
  label 5
  iadd r1.x, r1.x, l0.y
  mov x0[aL], r1.x
endloop
mov r2.x, x0[10].x
mov r2._y__, x0[12].x
mov r2.__z_, x0[14].x
mov r2.___w, x0[3].x
imad r0.x, vAbsTidFlat.x, l0.w, cb1[0].x
uav_raw_store_id(0) mem0, r0.x, r2
endmain
func 1
loop i1
  ieq r4.x, r1.x, vTidInGrpFlat.x
  ret_logicalnz r4.x
endloop
ret
endfunc
end
