il_cs_2_0
; Constants that an address register chooses: it is rounded down, or to the nearest number.
; RUN: %run -t gpus -g 2 -l 2 %s i32[8]:0 | FileCheck %s
; CHECK: i32[]:3,4,5,2,3,4,5,2
dcl_num_thread_per_group 2
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 1.75, 2.25, -1.0, 0
dcl_literal l1, 16, 0, 0, 0
mova a0.xy__, l0.xz
mova_round a0.__zw, l0.xyxy
ftoi r0.x, c[a0.x+2].x
ftoi r0._y, c[a0.w+2].x
ftoi r0.__z, c[a0.z+3].x
ftoi r0.___w, c[a0.y+3].x
imad r1.x___, vAbsTidFlat.x, l1.x, cb1[0].x
uav_raw_store_id(11) mem0, r1.x, r0
endmain
end
