il_cs_2_0
; How many elements a buffer has and how many samples an image, asked of descriptors that the program made. Some chips'
; descriptors count bytes. An image without samples has none, whatever stands there.
; RUN: %run -t orbeck %s i32[4]:0 | FileCheck %s --check-prefix=BYTES
; RUN: %run -t hestel %s i32[4]:0 | FileCheck %s --check-prefix=ELEMENTS
; BYTES: i32[]:20,4,1082130432,0
; ELEMENTS: i32[]:240,4,1082130432,0
dcl_num_thread_per_group 1
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 0x000C0000, 240, 0
dcl_literal l1, 0, 0x00100000, 0, 0x00020000
set_descriptor bufDesc0, l0
set_descriptor imgDesc0, l1, l1
bufinfo_ext_resource(0) r0, bufDesc0, bufDesc0
sampleinfo_ext_resource(0)_resourcetype(2dmsaa)_uint r1, imgDesc0, imgDesc0
mov r0._y__, r1.x
sampleinfo_ext_resource(0)_resourcetype(2darraymsaa) r1, imgDesc0, imgDesc0
mov r0.__z_, r1.x
sampleinfo_ext_resource(0)_resourcetype(2d) r1, imgDesc0, imgDesc0
mov r0.___w, r1.x
uav_raw_store_id(11) mem0, cb1[0].x, r0
endmain
end
