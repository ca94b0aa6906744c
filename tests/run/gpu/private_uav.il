il_cs_2_0
; Bytes, halves and dwords of memory that each lane has for itself, beside a private array.
; RUN: %run -t gpus -g 4 -l 4 %s i32[]:0,1,2,3 i32[16]:0 | FileCheck %s
; CHECK: i32[]:67305985,-2,513,100,67305986,-2,514,101,67305987,-2,515,102,67305988,-2,516,103
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_typeless_uav_id(8)_stride(4)_length(32)_access(private)
dcl_indexed_temp_array x0[4]
dcl_literal l0, 0x04030201, 4, 16, 0xFFFFFFFE
dcl_literal l1, 0, 1, 2, 100
imad r0.x, vAbsTidFlat.x, l0.y, cb1[0].x
imad r0.y, vAbsTidFlat.x, l0.z, cb1[1].x
uav_raw_load_id(11) r1.x, r0.x
mov r2.xy, l0.xw
iadd r3.x, r1.x, l1.w
mov x0[r1.x].x, r3.x
uav_raw_store_id(8) mem0.xy, l0.z, r2.xyxy
iadd r4.x, l0.x, r1.x
uav_byte_store_id(8) mem0.x, l0.z, r4.x
uav_raw_load_id(8) r5.xy, l0.z
uav_ushort_load_id(8) r5.z, l0.z
mov r5.w, x0[r1.x].x
uav_raw_store_id(11) mem0, r0.y, r5
end
