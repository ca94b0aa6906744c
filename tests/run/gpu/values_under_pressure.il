il_cs_2_0
; Thirty values are sums of one and a constant. Where there is no room for them, they are computed again, and nothing is spilled.
; RUN: %run -t gpus -x AGGRESSIVE_REMAT -o -limit-vector-registers=24 -g 64 -l 64 %s i32[64]:5 | FileCheck %s
; RUN: %run -t hestel -c -x AGGRESSIVE_REMAT -o -limit-vector-registers=24 -g 64 -l 64 %s i32[64]:5 | FileCheck --check-prefix=CODE %s
; CODE: private 0
; CHECK: i32[]:0,-49879804
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 1, 3, 8
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
mov r3.x___, vAbsTidFlat.x
ixor r50.x___, r1.x, r3.x
imad r51.x___, r1.x, r3.x, r3.x
ior r52.x___, r1.x, r3.x
dcl_literal l10, 3, 0, 0, 0
ixor r10.x___, r1.x, l10.x
dcl_literal l11, 4, 1, 0, 0
ixor r11.x___, r1.x, l11.x
dcl_literal l12, 7, 2, 0, 0
ixor r12.x___, r1.x, l12.x
dcl_literal l13, 12, 3, 0, 0
ixor r13.x___, r1.x, l13.x
dcl_literal l14, 19, 4, 0, 0
ixor r14.x___, r1.x, l14.x
dcl_literal l15, 28, 5, 0, 0
ixor r15.x___, r1.x, l15.x
dcl_literal l16, 39, 6, 0, 0
ixor r16.x___, r1.x, l16.x
dcl_literal l17, 52, 7, 0, 0
ixor r17.x___, r1.x, l17.x
dcl_literal l18, 67, 8, 0, 0
ixor r18.x___, r1.x, l18.x
dcl_literal l19, 84, 9, 0, 0
ixor r19.x___, r1.x, l19.x
dcl_literal l20, 103, 10, 0, 0
ixor r20.x___, r1.x, l20.x
dcl_literal l21, 124, 11, 0, 0
ixor r21.x___, r1.x, l21.x
dcl_literal l22, 147, 12, 0, 0
ixor r22.x___, r1.x, l22.x
dcl_literal l23, 172, 13, 0, 0
ixor r23.x___, r1.x, l23.x
dcl_literal l24, 199, 14, 0, 0
ixor r24.x___, r1.x, l24.x
dcl_literal l25, 228, 15, 0, 0
ixor r25.x___, r1.x, l25.x
dcl_literal l26, 259, 16, 0, 0
ixor r26.x___, r1.x, l26.x
dcl_literal l27, 292, 17, 0, 0
ixor r27.x___, r1.x, l27.x
dcl_literal l28, 327, 18, 0, 0
ixor r28.x___, r1.x, l28.x
dcl_literal l29, 364, 19, 0, 0
ixor r29.x___, r1.x, l29.x
dcl_literal l30, 403, 20, 0, 0
ixor r30.x___, r1.x, l30.x
dcl_literal l31, 444, 21, 0, 0
ixor r31.x___, r1.x, l31.x
dcl_literal l32, 487, 22, 0, 0
ixor r32.x___, r1.x, l32.x
dcl_literal l33, 532, 23, 0, 0
ixor r33.x___, r1.x, l33.x
dcl_literal l34, 579, 24, 0, 0
ixor r34.x___, r1.x, l34.x
dcl_literal l35, 628, 25, 0, 0
ixor r35.x___, r1.x, l35.x
dcl_literal l36, 679, 26, 0, 0
ixor r36.x___, r1.x, l36.x
dcl_literal l37, 732, 27, 0, 0
ixor r37.x___, r1.x, l37.x
dcl_literal l38, 787, 28, 0, 0
ixor r38.x___, r1.x, l38.x
dcl_literal l39, 844, 29, 0, 0
ixor r39.x___, r1.x, l39.x
; Odd lanes read what lane 0 has, which is off.
mov r4.x___, l10.y
iand r5.x___, r3.x, l0.y
if_logicalnz r5.x
readlane r5.x___, r50.x, l10.y
iadd r4.x___, r4.x, r5.x
readlane r5.x___, r51.x, l10.y
iadd r4.x___, r4.x, r5.x
uav_raw_store_id(11) mem0.x___, r0.x, r4.x
readlane r5.x___, r52.x, l10.y
iadd r4.x___, r4.x, r5.x
endif
mov r2.x___, r1.x
imad r2.x___, r2.x, r10.x, l0.y
imad r2.x___, r2.x, r17.x, l0.y
imad r2.x___, r2.x, r24.x, l0.y
imad r2.x___, r2.x, r31.x, l0.y
imad r2.x___, r2.x, r38.x, l0.y
imad r2.x___, r2.x, r15.x, l0.y
imad r2.x___, r2.x, r22.x, l0.y
imad r2.x___, r2.x, r29.x, l0.y
imad r2.x___, r2.x, r36.x, l0.y
imad r2.x___, r2.x, r13.x, l0.y
imad r2.x___, r2.x, r20.x, l0.y
imad r2.x___, r2.x, r27.x, l0.y
imad r2.x___, r2.x, r34.x, l0.y
imad r2.x___, r2.x, r11.x, l0.y
imad r2.x___, r2.x, r18.x, l0.y
imad r2.x___, r2.x, r25.x, l0.y
imad r2.x___, r2.x, r32.x, l0.y
imad r2.x___, r2.x, r39.x, l0.y
imad r2.x___, r2.x, r16.x, l0.y
imad r2.x___, r2.x, r23.x, l0.y
imad r2.x___, r2.x, r30.x, l0.y
imad r2.x___, r2.x, r37.x, l0.y
imad r2.x___, r2.x, r14.x, l0.y
imad r2.x___, r2.x, r21.x, l0.y
imad r2.x___, r2.x, r28.x, l0.y
imad r2.x___, r2.x, r35.x, l0.y
imad r2.x___, r2.x, r12.x, l0.y
imad r2.x___, r2.x, r19.x, l0.y
imad r2.x___, r2.x, r26.x, l0.y
imad r2.x___, r2.x, r33.x, l0.y
imad r2.x___, r2.x, r11.x, l0.y
imad r2.x___, r2.x, r18.x, l0.y
imad r2.x___, r2.x, r25.x, l0.y
imad r2.x___, r2.x, r32.x, l0.y
imad r2.x___, r2.x, r39.x, l0.y
imad r2.x___, r2.x, r16.x, l0.y
imad r2.x___, r2.x, r23.x, l0.y
imad r2.x___, r2.x, r30.x, l0.y
imad r2.x___, r2.x, r37.x, l0.y
imad r2.x___, r2.x, r14.x, l0.y
imad r2.x___, r2.x, r21.x, l0.y
imad r2.x___, r2.x, r28.x, l0.y
imad r2.x___, r2.x, r35.x, l0.y
imad r2.x___, r2.x, r12.x, l0.y
imad r2.x___, r2.x, r19.x, l0.y
imad r2.x___, r2.x, r26.x, l0.y
imad r2.x___, r2.x, r33.x, l0.y
imad r2.x___, r2.x, r10.x, l0.y
imad r2.x___, r2.x, r17.x, l0.y
imad r2.x___, r2.x, r24.x, l0.y
imad r2.x___, r2.x, r31.x, l0.y
imad r2.x___, r2.x, r38.x, l0.y
imad r2.x___, r2.x, r15.x, l0.y
imad r2.x___, r2.x, r22.x, l0.y
imad r2.x___, r2.x, r29.x, l0.y
imad r2.x___, r2.x, r36.x, l0.y
imad r2.x___, r2.x, r13.x, l0.y
imad r2.x___, r2.x, r20.x, l0.y
imad r2.x___, r2.x, r27.x, l0.y
imad r2.x___, r2.x, r34.x, l0.y
iadd r2.x___, r2.x, r1.x
iadd r2.x___, r2.x, r4.x
imad r2.x___, r2.x, r50.x, r3.x
imad r2.x___, r2.x, r51.x, r3.x
imad r2.x___, r2.x, r52.x, r3.x
uav_raw_store_id(11) mem0.x___, r0.x, r2.x
ret
end
