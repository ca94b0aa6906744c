il_cs_2_0
; Sixteen halves are loaded before the first one is needed: on Hestel eight registers hold them.
; RUN: %run -t gpus -g 64 -l 64 %s i32[1040]:65537 | FileCheck %s
; RUN: %run -t hestel -v -g 64 -l 64 %s i32[1040]:65537 | FileCheck --check-prefix=CODE %s
; CODE-NOT: {{v(11|12|13|14|15|16)[^0-9]}}
; CODE: s_endpgm
; CHECK: i32[]:65537,65537,65537,65537,65537,65537,65537,65537,16,65537
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 4, 2, 64, 0
imad r0.x___, vAbsTidFlat.x, l0.z, cb1[0].x
uav_ushort_load_id(11) r1.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r2.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r3.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r4.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r5.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r6.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r7.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r8.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r9.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r10.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r11.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r12.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r13.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r14.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r15.x___, r0.x
iadd r0.x___, r0.x, l0.y
uav_ushort_load_id(11) r16.x___, r0.x
iadd r0.x___, r0.x, l0.y
mov r20.x___, l0.w
i16mad r20.x___, r1.x, r4.x, r20.x
i16mad r20.x___, r2.x, r11.x, r20.x
i16mad r20.x___, r3.x, r2.x, r20.x
i16mad r20.x___, r4.x, r9.x, r20.x
i16mad r20.x___, r5.x, r16.x, r20.x
i16mad r20.x___, r6.x, r7.x, r20.x
i16mad r20.x___, r7.x, r14.x, r20.x
i16mad r20.x___, r8.x, r5.x, r20.x
i16mad r20.x___, r9.x, r12.x, r20.x
i16mad r20.x___, r10.x, r3.x, r20.x
i16mad r20.x___, r11.x, r10.x, r20.x
i16mad r20.x___, r12.x, r1.x, r20.x
i16mad r20.x___, r13.x, r8.x, r20.x
i16mad r20.x___, r14.x, r15.x, r20.x
i16mad r20.x___, r15.x, r6.x, r20.x
i16mad r20.x___, r16.x, r13.x, r20.x
uav_raw_store_id(11) mem0.x___, r0.x, r20.x
ret
end
