il_cs_2_0
; Halves are rounded as the instruction says, also by chips that compute them as floats.
; RUN: %run -t gpus %s u32[]:15360,4608,0,1 | FileCheck %s
; CHECK: u32[]:15360,15361,0,1
; The newest chips can keep them from becoming infinite.
; RUN: sed 's/_rt[zp]/_ovflclamp/' %s >%t
; RUN: %run -t hestel %t u32[]:31743,31743,0,0 | FileCheck -check-prefix=FINITE %s
; FINITE: u32[]:31743,31743,0,0
dcl_num_thread_per_group 1
dcl_raw_uav_id(0)
dcl_cb cb1[1]
uav_raw_load_id(0) r1, cb1[0].x
f16add_rtz r2.x___, r1.x, r1.y
f16fma_rtp r2._y__, r1.x, r1.x, r1.w
uav_raw_store_id(0) mem0.xy__, cb1[0].x, r2
endmain
end
