il_cs_2_0
; What lanes read of those in front of them takes one instruction, also where a constant is subtracted by adding: the
; previous lane, the fourth one before in its row, the last one of the previous row.
; RUN: %run -t gpus -g 64 -l 64 %s i32[64]:0 | FileCheck %s
; RUN: %run -v -t hestel -g 64 -l 64 %s i32[64]:0 | FileCheck --check-prefix=CODE %s
; CHECK: i32[]:12000,13100,14201,15302,403,1504,2605,3706,4807,5908,7009,8110,9211,10312,11413,12514,29515,30516,31517,
; CODE-DAG: wave_shr:1
; CODE-DAG: row_ror:4
; CODE-DAG: row_bcast:15
; CODE-NOT: ds_bpermute_b32
dcl_num_thread_per_group 64
dcl_cb cb1[1]
dcl_wavesize 64
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 1, 4, 63
dcl_literal l1, 48, 100, 1000, -1
lane_id r1.x
iadd r2.x, r1.x, l1.w
iand r2.x, r2.x, l0.w
ult r3.x, r1.x, l0.y
receivelane r2.x, r1.x, r2.x, l0.x, r3.x
isub r3.x, r1.x, l0.z
ubit_insert r3.x, l0.z, l0.x, r3.x, r1.x
receivelane r3.x, r1.x, r3.x, l0.x, l0.x
iand r4.x, r1.x, l1.x
iadd r5.x, r4.x, l1.w
ine r4.x, r4.x, l0.x
cmov_logical r4.x, r4.x, r5.x, r1.x
receivelane r4.x, r1.x, r4.x, l0.x, l0.x
imad r2.x, r4.x, l1.y, r2.x
imad r2.x, r3.x, l1.z, r2.x
imad r0.x, r1.x, l0.z, cb1[0].x
uav_raw_store_id(11) mem0.x, r0.x, r2.x
end
