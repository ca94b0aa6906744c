il_cs_2_0
; Results times two: chips scale them while denormals are flushed, so constants are scaled where others are kept, too.
; No zero stays negative, neither of a function that takes several instructions.
; A logarithm takes a denormal for zero in both modes.
; RUN: %run -t gpus %s f32[4]:0 u32:0 u32[4]:7 f32[2]:7 | FileCheck %s
; RUN: %run -x KeepF32Denorms -t gpus %s f32[4]:0 u32:0 u32[4]:7 f32[2]:7 | FileCheck %s
; CHECK:      f32[]:510,4,510,4
; CHECK-NEXT: u32[]:4286578687,7,7,7
; CHECK-NEXT: f32[]:0,0
dcl_num_thread_per_group 1
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 255, 0x40800000, 16, 0
dcl_literal l1, 0x80000000, 0, 0, 0
utof_x2 r0.x, l0
sqrt_vec_x2 r0._y, l0
ixor r1, l0, cb1[1].x
utof_x2 r0.__z, r1.x
sqrt_vec_x2 r0.___w, r1.y
uav_raw_store_id(11) mem0, cb1[0].x, r0
log r2.x, r1.z
uav_raw_store_id(11) mem0.x, cb1[2].x, r2
ixor r3.x, l1.x, cb1[1].x
sqrt_precise_x2 r4.x, l1.x
sqrt_precise_x2 r4._y__, r3.x
uav_raw_store_id(11) mem0.xy, cb1[3].x, r4
endmain
end
