il_cs_2_0
; Both parts of an if never end, once it is known that nobody breaks: lanes that go past it run on all the same.
; RUN: for o in -O0 -O2; do %run -t gpus -o $o -g 4 -l 4 %s i32[4]:1 || exit 1; done | FileCheck %s
; CHECK-COUNT-2: i32[]:2,2,2,2
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 1, 2, 4
imad r0.x, vAbsTidFlat.x, l0.w, cb1[0].x
uav_raw_load_id(11) r1.x, r0.x
uge r6.x, r1.x, l0.y
if_logicalnz r6.x
else
 iadd r2.x, r1.x, vAbsTidFlat.x
 if_logicalnz r2.x
  whileloop
   uge r6.x, r1.x, l0.y
   break_logicalnz r6.x
  endloop
 else
  whileloop
   uge r6.x, r1.x, l0.y
   break_logicalnz r6.x
  endloop
 endif
endif
uav_raw_store_id(11) mem0.x___, r0.x, l0.z
endmain
end
