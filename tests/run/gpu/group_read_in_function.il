il_cs_2_0
; The group's number is read here and in the function, between fences: 1 + 100 for group 1.
; RUN: %run -t gpus -o '-O2 -fsc-keep-calls' -g 12 -l 4 %s 'u32[12]:0' | FileCheck %s
; RUN: %run -t gpus -x DirectRoute -o '-O0 -fsc-keep-calls' -g 12 -l 4 %s 'u32[12]:0' | FileCheck %s
; CHECK: u32[]:0,0,0,0,101,101,101,101,202,202,202,202
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 100, 0, 5
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
mov r1.x___, vThreadGrpId.x
call 1
uav_raw_store_id(11) mem0.x___, r0.x, r1.x
endmain
func 1
fence_threads
imad r1.x___, vThreadGrpId.x, l0.y, r1.x
ret
endfunc
end
