il_cs_2_0
; Sums of doubles over a wave: into both halves of a register, and where only the upper word is wanted.
; RUN: %run -t gpus -g 4 -l 4 %s f64[2]:0 u32[4]:0 | FileCheck %s
; CHECK:      f64[]:10,10
; CHECK-NEXT: u32[]:0,0,0,1076101120
dcl_num_thread_per_group 4
dcl_cb cb1[2]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 1, 0, 0
iadd r1.x, vTidInGrp0.x, l0.y
utod r1, r1.x
wave_dadd r2, r1.xyxy
uav_raw_store_id(11) mem0.xyzw, cb1[0].x, r2
mov r3, l0.x
wave_dadd r3.___w, r1.xyxy
uav_raw_store_id(11) mem0.xyzw, cb1[1].x, r3
endmain
end
