il_cs_2_0
; Loads that tell whether there is memory at all: what isn't there reads as 0.
; RUN: %run -t gpus %s i32[]:5,6,7,8 i32[4]:9 i32[4]:9 i32[4]:9 i32[4]:9 | FileCheck %s
; RUN: %run -t gpus -x BufferOpsForRaw %s i32[]:5,6,7,8 i32[4]:9 i32[4]:9 i32[4]:9 i32[4]:9 | FileCheck %s
; RUN: sed s/r0._yz_/r0.xyz_/ %s >%t.il && %run -t gpus -x BufferOpsForRaw %t.il i32[]:5,6,7,8 i32[4]:9 i32[4]:9 i32[4]:9 i32[4]:9 | FileCheck %s
; CHECK:      i32[]:5,6,7,8
; CHECK-NEXT: i32[]:5,0,0,-1
; CHECK-NEXT: i32[]:6,0,0,-1
; CHECK-NEXT: i32[]:5,0,0,-1
; CHECK-NEXT: i32[]:5,6,7,0
dcl_num_thread_per_group 1
dcl_cb cb1[5]
dcl_raw_srv_id(5)
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0x00900000, 0, 4, 0
srv_raw_load_id(5)_prt r0.x___, cb1[0].x
sample_return_code r1.x
ine r0._y__, r1.x, l0.y
srv_raw_load_id(5)_prt r2.x___, l0.x
sample_return_code r1.x
ine r2._y__, r1.x, l0.y
mov r0.__zw, r2.xxxy
uav_raw_store_id(11) mem0, cb1[1].x, r0
iadd r3.x___, cb1[0].x, l0.z
uav_raw_load_id(11)_prt r0.x___, r3.x
sample_return_code r1.x
ine r0._y__, r1.x, l0.y
uav_raw_load_id(11)_prt r2.x___, l0.x
sample_return_code r1.x
ine r2._y__, r1.x, l0.y
mov r0.__zw, r2.xxxy
uav_raw_store_id(11) mem0, cb1[2].x, r0
uav_raw_load_id(0)_addr(64)_prt r0.x___, cb1[0]
sample_return_code r1.x
ine r0._y__, r1.x, l0.y
uav_raw_load_id(0)_addr(64)_prt r2.x___, l0
sample_return_code r1.x
ine r2._y__, r1.x, l0.y
mov r0.__zw, r2.xxxy
uav_raw_store_id(11) mem0, cb1[3].x, r0
uav_raw_load_id(11)_prt r0._yz_, cb1[0].x
sample_return_code r1.x
ine r0.___w, r1.x, l0.y
uav_raw_store_id(11) mem0, cb1[4].x, r0
endmain
end
