il_cs_2_0
; Adding 0 to 16 bits, and dividing by 1: what is there already. The upper half of 16-bit results is clear.
; RUN: %run -t gpus -g 1 -l 1 %s u32[]:4294901765,4294967289,3,4 | FileCheck %s
; CHECK: u32[]:5,5,4294967289,0
; RUN: %run -t hestel -v -g 1 -l 1 %s u32[]:4294901765,4294967289,3,4 | FileCheck -check-prefix=CODE %s
; CODE:     buffer_load
; CODE-NOT: v_{{add|sub|mul|max|ashr|xor}}
; CODE:     buffer_store
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_cb cb1[1]
dcl_literal l0, 1, 0, 4, 0
ishl r0.x, vAbsTidFlat.x, l0.z
iadd r0.x, r0.x, cb1[0].x
uav_raw_load_id(0) r1, r0.x
i16add r2.x, r1.x, l0.y
i16mul r2.y, r1.x, l0.x
u16max r2.y, r2.y, l0.y
idiv r2.z, r1.y, l0.x
imod r2.w, r1.y, l0.x
uav_raw_store_id(0) mem0, r0.x, r2
endmain
end
