il_cs_2_0
; RUN: %run -t orbeck -v %s f32[]:2 | FileCheck %s
; RUN: %run -t orbeck -v -x FmaForMad %s f32[]:2 | FileCheck --check-prefix=FMA %s
; RUN: not %run -t orbeck -x Nothing %s f32[]:2 2>&1 | FileCheck --check-prefix=NAME %s
; CHECK: v_m{{ad|ac}}_f32
; CHECK: f32[]:6
; FMA: v_fma_f32
; FMA: f32[]:6
; NAME: there is no option or switch Nothing
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
uav_raw_load_id(11) r1.x___, cb1[0].x
mad_ieee r1.x___, r1.x, r1.x, r1.x
uav_raw_store_id(11) mem0.x___, cb1[0].x, r1.x
endmain
end
