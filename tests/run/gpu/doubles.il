il_cs_2_0
; A double is written to both halves of a register, or to the one that the destination names.
; RUN: %run -t gpus %s f64[2]:0 f64[2]:0 f64[2]:0 | FileCheck %s
; CHECK:      f64[]:2,2
; CHECK-NEXT: f64[]:0,16
; CHECK-NEXT: f64[]:0,1
dcl_num_thread_per_group 1
dcl_cb cb1[3]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 0x40100000, 0, 0
mov r1, l0
dsqrt r0, r1.xyxy
uav_raw_store_id(11) mem0.xyzw, cb1[0].x, r0
dadd_x2 r2.__zw, r1.xyxy, r1.xyxy
mov r2.xy__, r1.zw
uav_raw_store_id(11) mem0.xyzw, cb1[1].x, r2
dadd_sat r2.__zw, r1.xyxy, r1.xyxy
uav_raw_store_id(11) mem0.xyzw, cb1[2].x, r2
endmain
end
