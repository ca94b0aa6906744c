il_cs_2_0
; Functions that call themselves or, each twice, one another. The 33rd call that waits for another one is left out.
; RUN: for t in deverel ilkmar jandrel orbeck pellow galvor1 hestel; do for o in -O0 -O2 '-O2 -fsc-keep-calls'; do \
; RUN:   %run -t $t -x DirectRoute -o "$o" -g 4 -l 4 %s i32[]:10,1,40,3 i32[]:0,3,5,1 || exit 1; done; done | sort | uniq -c | FileCheck %s
; CHECK: 21 i32[]:1,8,32,2
; CHECK: 21 i32[]:55,1,784,6
; The other route knows no recursion.
; RUN: not %run -t hestel -g 4 -l 4 %s i32[]:10,1,40,3 i32[]:0,3,5,1 2>&1 | FileCheck %s --check-prefix=NONE
; NONE: internal error 13
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 0, 2
imad r5.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r0.x___, r5.x
mov r1.x, l0.z
call 1
uav_raw_store_id(11) mem0.x___, r5.x, r1.x
imad r5.x___, vAbsTidFlat.x, l0.x, cb1[1].x
uav_raw_load_id(11) r0.x___, r5.x
mov r1.x, l0.z
call 2
uav_raw_store_id(11) mem0.x___, r5.x, r1.x
endmain
func 1
iadd r1.x, r1.x, r0.x
isub r0.x, r0.x, l0.y
call_logicalnz r0.x, 1
ret
endfunc
func 2
if_logicalz r0.x
  iadd r1.x, r1.x, l0.y
  ret
endif
isub r0.x, r0.x, l0.y
call 3
call 3
iadd r0.x, r0.x, l0.y
ret
endfunc
func 3
if_logicalnz r0.x
  isub r0.x, r0.x, l0.y
  call 2
  call 2
  iadd r0.x, r0.x, l0.y
else
  iadd r1.x, r1.x, l0.y
endif
ret
endfunc
end
