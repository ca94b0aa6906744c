il_cs_2_0
; Ifs that the program's own constants decide: by their values as an operand gives them. A register with a constant's number
; is none.
; RUN: %run -t gpus %s i32[4]:0 | FileCheck %s
; CHECK: i32[]:1,0,0,4
dcl_num_thread_per_group 1
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 0, 0, 0
dcl_literal l1, 1, 2, 3, 4
defb b1, 0
def c0, 5.0, 5.0, 5.0, 5.0
def c1, 2.0, 2.0, 2.0, 2.0
def c2, 0.0, 0.25, 0.0, 0.0
mov r0, l0
mov r1, l1
ifnz r1
  mov r0.x___, l1.x
endif
ifc_relop(gt) c0_clamp, c1
  mov r0._y__, l1.y
endif
ifc_relop(gt) c2_invert_divcomp(y), c1
  mov r0.__z_, l1.z
endif
ifc_relop(gt) c0, c1
  mov r0.___w, l1.w
endif
ifc_relop(ne) c2_divcomp(z), c2
  mov r0.__z_, l1.y
endif
uav_raw_store_id(11) mem0, cb1[0].x, r0
endmain
end
