il_cs_2_0
; Atomic operations that some chips lack: there they are exchanges, repeated.
; RUN: %run -t gpus -g 128 -l 64 %s f32[4]:0 | FileCheck %s
; CHECK: f32[]:-127,127,5,0
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 1, 8, 4
dcl_literal l1, 8, 12, 0x80000000, 0x40A00000
utof r1, vAbsTidFlat.x
mov r2, cb1[0]
uav_fmin_id(11) r2.x, r1.x_neg(x)
iadd r3.x, r2.x, l0.w
uav_read_fmax_id(11) r4.x, r3.x, r1.x
; -0 equals 0: one thread puts 5 there
iadd r3.x, r2.x, l1.x
uav_read_fcmp_xchg_id(11) r4.x, r3.x, l1.w, l1.z
; x becomes 4 - x for each thread: an even number of times
iadd r3.x, r2.x, l1.y
uav_read_rsub_id(11) r5.x, r3.x, l0.w
endmain
end
