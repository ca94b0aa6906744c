; The number of a cube's face is whole: where results may change a little, nothing rounds it. The length along its axis
; isn't.
; RUN: %run -v -t ilkmar -g 4 -l 4 %s i32[4]:0 | FileCheck %s
; CHECK-NOT: v_trunc_f32{{.*}} // r2.x
; CHECK:     v_trunc_f32{{.*}} // r3.x
; CHECK-NOT: v_trunc_f32
; CHECK:     i32[]:8,8,8,6
il_cs_2_0
dcl_global_flags refactoringAllowed
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0.5, 1.0, 2.25, 4
mov r0.x, vAbsTidFlat.x
itof r1.x, r0.x
cubeid r2.x, r1.x, l0.y, l0.z
round_z r2.x, r2.x
cubema r3.x, r1.x, l0.y, l0.z
round_z r3.x, r3.x
add r2.x, r2.x, r3.x
ftoi r2.x, r2.x
imad r10.x, r0.x, l0.w, cb1[0].x
uav_raw_store_id(11) mem0.x, r10.x, r2.x
endmain
end
