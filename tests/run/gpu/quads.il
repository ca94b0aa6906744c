il_cs_2_0
; Four lanes in a row are a square: differences along x and y, of the first lanes or of each lane's own row, and
; neighbours' values.
; RUN: %run -t gpus -g 8 -l 8 %s i32[64]:0 | FileCheck %s
;           dsx, fine, dsy, fine · beside, below, across, lane 2 or 3
; CHECK: i32[]:1,1,4,4,1,4,9,4,1,1,4,8,0,9,4,9,1,5,4,4,9,0,1,4,1,5,4,8,4,1,0,9,
; CHECK-SAME: 9,9,20,20,25,36,49,36,9,9,20,24,16,49,36,49,9,13,20,20,49,16,25,36,9,13,20,24,36,25,16,49
; All that an instruction takes belongs to its place in the program.
; RUN: PRINT_AFTER=translate %run -t deverel -g 8 -l 8 %s i32[64]:0 2>&1 | FileCheck --check-prefix=PLACES %s
; PLACES: DS_SWIZZLE_B32 {{.*}} il=
dcl_num_thread_per_group 8
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 2, 32
dcl_literal l1, 16, 0, 0, 0
imul r1, vTidInGrpFlat.x, vTidInGrpFlat.x
itof r2, r1
dsx r3.x, r2.x
dsx_fine r3._y, r2.x
dsy r3.__z, r2.x
dsy_fine r3.___w, r2.x
ftoi r3, r3
iand r5.x, vTidInGrpFlat.x, l0.y
ior r5.x, r5.x, l0.z
qsx r4.x, r1.x
qsy r4._y, r1.x
qsxy r4.__z, r1.x
qreadlane r4.___w, r1.x, r5.x
imul r0.x, vAbsTidFlat.x, l0.w
iadd r0.x, r0.x, cb1[0].x
uav_raw_store_id(0) mem0, r0.x, r3
iadd r0.x, r0.x, l1.x
uav_raw_store_id(0) mem0, r0.x, r4
endmain
end
