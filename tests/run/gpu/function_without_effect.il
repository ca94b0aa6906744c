il_cs_2_0
; Nobody reads what the outer function makes of r2, so neither it nor the one that it calls has anything left to do.
; RUN: %run -t gpus -o -fsc-keep-calls -g 4 -l 4 %s u32[4]:0 | FileCheck %s
; RUN: %run -t hestel -v -o -fsc-keep-calls -g 4 -l 4 %s u32[4]:0 | FileCheck --check-prefix=CODE %s
; CHECK: u32[]:0,1,2,3
; CODE-NOT: s_call_b64
; CODE: s_endpgm
; CODE-NOT: s_setpc_b64
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 4, 3
mov r0.x, vTidInGrp0.x
mov r2.x, r0.x
call 1
imad r1.x, r0.x, l0.z, cb1[0].x
uav_raw_store_id(0) mem0.x, r1.x, r0.x
endmain
func 1
if_logicalnz r2.x
imul r2.x, r2.x, l0.w
call 2
endif
ret
endfunc
func 2
iadd r2.x, r2.x, l0.w
ret
endfunc
end
