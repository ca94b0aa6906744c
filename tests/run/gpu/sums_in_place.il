il_cs_2_0
; Sums of products stay where the addend is: those to which 0 times infinity is 0 only on chips that have them so, or if
; the client doesn't mind.
; RUN: %run -v -t jandrel -g 2 -l 2 %s f32[8]:2 | FileCheck --check-prefixes=CHECK,OLD %s
; RUN: %run -v -t orbeck -g 2 -l 2 %s f32[8]:2 | FileCheck --check-prefixes=CHECK,NEW %s
; RUN: %run -v -t orbeck -x GALVOR_RELAXED_MULTIPLY_ZERO -g 2 -l 2 %s f32[8]:2 | FileCheck --check-prefixes=CHECK,ANY %s
; OLD: v_mac_legacy_f32
; NEW-NOT: v_mac
; ANY: v_mac_f32
; CHECK: f32[]:18,18,18,18,18,18,18,18
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_literal l0, 16, 0, 0, 0
imul r0.x, vTidInGrpFlat.x, l0.x
iadd r0.x, r0.x, cb1[0].x
uav_raw_load_id(0) r1, r0.x
mad r2.x, r1.x, r1.y, r1.z
mad r3.x, r1.y, r1.x, r1.w
mad r2.x, r2.x, r1.x, r3.x
mov r1, r2.xxxx
uav_raw_store_id(0) mem0, r0.x, r1
endmain
end
