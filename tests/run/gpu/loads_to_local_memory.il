il_cs_2_0
; What is loaded for lanes in a row and goes on into local memory is loaded to there, from the second chip on. Reads wait for
; it, and a second load for what reads the first one.
; RUN: set -- -g 128 -l 64 %s i32[]:$(seq -s, 100 355); %run -t gpus "$@" | FileCheck %s; \
; RUN: for t in ilkmar pellow; do %run -v -t $t "$@" | FileCheck --check-prefix=CODE %s; done
; CHECK: i32[]:229101,228100,231103,230102,
; CODE:      buffer_load_dword {{.*}} lds
; CODE:      s_waitcnt {{.*}}vmcnt(0)
; CODE-NOT:  ds_write
; CODE:      ds_read_b32
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_lds_id(1) 512
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 252, 64, 1000, 512
lane_id r0.x
imad r1.x, vAbsTidFlat.x, l0.w, cb1[0].x
uav_raw_load_id(11) r2.x, r1.x
ishl r3.x, r0.x, l0.z
iadd r3.x, r3.x, l1.y
lds_store_id(1) r3.x, r2.x
fence_threads_lds
ixor r4.x, r3.x, l0.w
lds_load_id(1) r5.x, r4.x
iadd r1.y, r1.x, l1.w
uav_raw_load_id(11) r2.x, r1.y
lds_store_id(1) r3.x, r2.x
lds_load_id(1) r6.x, r4.x
imad r5.x, r6.x, l1.z, r5.x
uav_raw_store_id(11) mem0.x___, r1.x, r5.x
endmain
end
