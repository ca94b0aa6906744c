; A function is called in each round: the copies of the loop's body call it, too, and each keeps what it returns.
; RUN: %run -t gpus -o -fsc-keep-calls -g 4 -l 4 %s u32[4]:0 | FileCheck %s
; RUN: %run -t hestel -v -o -fsc-keep-calls -g 4 -l 4 %s u32[4]:0 | FileCheck --check-prefix=CODE %s
; CHECK: u32[]:114,114,258,342
; CODE-COUNT-4: s_call_b64
; CODE-NOT:     s_call_b64
il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 4, 3
mov r0.x, vTidInGrp0.x
mov r1.x, l0.x
mov r1.y, r0.x
mov r1.w, l0.x
whileloop
  ige r1.z, r1.x, l0.z
  break_logicalnz r1.z
  mov r2.x, r1.y
  call 1
  iadd r1.w, r1.w, r2.x
  ixor r1.y, r2.x, r1.x
  iadd r1.x, r1.x, l0.y
endloop
imad r0.x, r0.x, l0.z, cb1[0].x
uav_raw_store_id(0) mem0.x, r0.x, r1.w
endmain
func 1
if_logicalnz r2.x
imul r2.x, r2.x, l0.w
else
iadd r2.x, r2.x, l0.w
endif
ret
endfunc
end
