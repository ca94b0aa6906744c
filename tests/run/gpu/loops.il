il_cs_2_0
; Counted loops and their index, also beside branches to labels; constants of the client.
; RUN: %run -t gpus -g 4 -l 4 %s i32[16]:0 | FileCheck %s
; CHECK: i32[]:16,2,3,301,16,2,3,301,16,2,3,301,16,2,3,301
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_indexed_temp_array x0[30]
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 16, 0, 0, 0
dcl_user_data_api_slot(3) r6.x_z_
dcl_user_data_api_slot(3) r7.xyz_
def i0, 3, 10, 2, 0
def i1, 2, 0, 0, 0
mov r1, l0.x
mov r2, l0.x
; 3 turns, aL is 10, 12, 14: x0 holds 2, 4, 6 behind them
loop i0
  loop_rep i1
    iadd r1.x, r1.x, l0.y
  endloop
  mov x0[aL+1].x, r1.x
  ilt r3.x, r1.x, l0.w
  continue_logicalnz r3.x
  iadd r2.x, r2.x, x0[aL+1].x
endloop
iadd r2.x, r2.x, x0[15].x
mov r2._y__, x0[11].x
call 1
imad r0.x___, vAbsTidFlat.x, l1.x, cb1[0].x
uav_raw_store_id(11) mem0, r0.x, r2
endmain
func 1
; i2 is (2, 20, 2, 0), b3 true, b2 false
mov r4, l0.x
loop i2
  ifnz b3
    iadd r4.y, r4.y, l0.y
  endif
  ifnz b2
    iadd r4.y, r4.y, l0.w
  endif
  mov x0[aL+1].x, r4.y
  branch_logicalnz r4.x, 7
  iadd r4.x, r4.x, l0.y
  label 7
endloop
iadd r2.__z_, x0[21].x, x0[23].x
imin r2.___w, r6.z, r7.y
ret
endfunc
end
