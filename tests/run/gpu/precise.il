il_cs_2_0
; Steps of a precise instruction are precise, too: 1.5 / 0 overflows before it is halved.
; RUN: %run -t gpus -x Reassociate -x KeepF32Denorms %s f32[]:1.5,0,0,0 | FileCheck %s
; CHECK: f32[]:0.5,inf,inf,0.75
dcl_global_flags refactoringAllowed
dcl_num_thread_per_group 1
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
uav_raw_load_id(11) r1, cb1[0].x
div_prec_d2 r0, r1.x, r1.x0y1
uav_raw_store_id(11) mem0, cb1[0].x, r0
endmain
end
