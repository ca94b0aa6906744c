il_cs_2_0
; Each lane reads another one's number, which nobody needs any more behind that. Chips without an instruction for it
; serve one lane after the other: what the first ones get mustn't lie where the others still read.
; RUN: %run -t gpus -g 8 -l 8 %s i32[8]:0 | FileCheck %s
; CHECK: i32[]:7,6,5,4,3,2,1,0
dcl_num_thread_per_group 8
dcl_cb cb1[1]
dcl_wavesize 64
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 7, 4, 0
mov r1.x, vTidInGrpFlat.x
ixor r2.x, r1.x, l0.y
imad r0.x, r1.x, l0.z, cb1[0].x
receivelane r4.x, r1.x, r2.x, l0.x, l0.x
uav_raw_store_id(11) mem0.x, r0.x, r4.x
end
