il_cs_2_0
; The sign of a double stands in its upper word: the lower one stays as it is. Rounding reads x and y, wherever it writes.
; Moves leave each word in its place. Memory gets whole doubles, and gives them as often as the register has room.
; RUN: %run -t gpus %s f64[2]:0 f64[2]:0 f64[]:-2.5,-3.5 f64[2]:0 f64[2]:0 f64[2]:0 f64[2]:0 f64[2]:5 | FileCheck %s
; CHECK:      f64[]:-0.1,-0.1
; CHECK-NEXT: f64[]:0.1,0.1
; CHECK-NEXT: f64[]:0,-2
; CHECK-NEXT: f64[]:0,-1
; CHECK-NEXT: f64[]:-3,-3
; CHECK-NEXT: f64[]:0,0
; CHECK-NEXT: f64[]:-0.1,-0.1
; CHECK-NEXT: f64[]:-0.1,5
dcl_num_thread_per_group 1
dcl_cb cb1[8]
dcl_lds_id(1) 8
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l1, 0, 0, 0, 0
dcl_literal l2, 0x9999999A, 0x3FB99999, 0x9999999A, 0x3FB99999
dcl_literal l3, 0, 0xC0080000, 0, 0xBFF00000
dmov r1, l2_neg(xyzw)
uav_raw_store_id(11) mem0, cb1[0].x, r1
dabs r1, l2_neg(xyzw)
uav_raw_store_id(11) mem0, cb1[1].x, r1
mov r1, l1
mov r2, cb1[2].x
uav_raw_load_id(11) r3, r2.x
dround_z r1.__zw, r3
uav_raw_store_id(11) mem0, r2.x, r1
mov r1, l1
dround_z r1.__zw, l3.zwzw
uav_raw_store_id(11) mem0, cb1[3].x, r1
mov r1, l1
dmov r1._y_w, l3
uav_raw_store_id(11) mem0, cb1[4].x, r1
lds_store64_id(1) l1.x, l1
lds_read_fmin64_id(1) r1, l1.x, l2_neg(xyzw)
uav_raw_store_id(11) mem0, cb1[5].x, r1
lds_load64_id(1) r1, l1.x
uav_raw_store_id(11) mem0, cb1[6].x, r1
uav_fmin_id(11)_b64 cb1[7].x, l2_neg(xyzw)
endmain
end
