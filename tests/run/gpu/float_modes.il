il_cs_2_0
; Denormals are flushed, but where an instruction keeps them: also when lanes of a wave take both ways, and around calls.
; RUN: %run -t gpus -g 4 -l 4 %s u32[8]:0 | FileCheck %s
; RUN: %run -t gpus -o '-O2 -fsc-keep-calls' -g 4 -l 4 %s u32[8]:0 | FileCheck %s
; CHECK: u32[]:0,2097152,0,1048576,2097152,0,2097152,0
dcl_num_thread_per_group 4
dcl_raw_uav_id(0)
dcl_cb cb1[1]
dcl_literal l0, 0x3F000000, 1, 4, 2
dcl_literal l1, 0x400000, 0, 16, 0
mov r0.x, l1.x
mov r1, l1.y
iand r5.x, vTidInGrpFlat.x, l0.y
if_logicalnz r5.x
  mul_ieee_fnone r1.x, r0.x, l0.x
else
  mul_ieee r1.x, r0.x, l0.x
endif
mov r2.x, l1.y
whileloop
  ige r3.x, r2.x, vTidInGrpFlat.x
  break_logicalnz r3.x
  iadd r2.x, r2.x, l0.y
  ieq r3.x, r2.x, l0.w
  if_logicalnz r3.x
    mul_ieee_fnone r1.x, r1.x, l0.x
  endif
  mul_ieee r4.x, r0.x, l0.x
  iadd r1.x, r1.x, r4.x
endloop
imad r6.x, vTidInGrpFlat.x, l0.z, cb1[0].x
uav_raw_store_id(0) mem0.x, r6.x, r1.x
mov r7, l1.y
mul_ieee_fnone r7.x, r0.x, l0.x
call 1
mul_ieee r7.___w, r0.x, l0.x
iadd r6.x, cb1[0].x, l1.z
uav_raw_store_id(0) mem0, r6.x, r7
endmain
func 1
mul_ieee r7._y, r0.x, l0.x
mul_ieee_fnone r7.__z_, r0.x, l0.x
ret
endfunc
end
