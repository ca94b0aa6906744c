; Behind register allocation, what reads a copy or a part of a register reads the source instead. Not in another block,
; and never where a call or a return expects its registers. Shifts need no mask for their amount.
; RUN: %il -f +macro-call,+ebb %s | FileCheck %s
; RUN: %il -f +macro-call,+ebb -O0 %s | FileCheck %s --check-prefix=NONE
; NONE: r{{[0-9]+}}.y000
target triple = "zoril-pc-unknown-zoropencl"

; CHECK-LABEL: _outline ; lanes
; CHECK: uav_raw_load_id({{[0-9]+}}) [[V:r[0-9]+]], in0.x
; CHECK-NEXT: imul [[S:r[0-9]+]].x___, [[V]].x, [[V]].y
; CHECK-NEXT: imul [[T:r[0-9]+]].x___, [[S]].x, [[V]].z
; CHECK-NEXT: mov out0.x___, [[T]].x
define i32 @lanes(<4 x i32> addrspace(1)* %p) noinline {
  %v = load <4 x i32>, <4 x i32> addrspace(1)* %p
  %x = extractelement <4 x i32> %v, i32 0
  %y = extractelement <4 x i32> %v, i32 1
  %z = extractelement <4 x i32> %v, i32 2
  %s = mul i32 %x, %y
  %t = mul i32 %s, %z
  ret i32 %t
}

; CHECK-LABEL: _outline ; shifts
; CHECK: mov [[C:r[0-9]+]].x___, in0.z
; CHECK-NEXT: iand [[M:r[0-9]+]].x___, in0.y, l
; CHECK-NEXT: ishl [[S:r[0-9]+]].x___, in0.x, in0.y
; CHECK: if_logicalz
; CHECK-NEXT: ushr [[S]].x___, [[S]].x, [[M]].x
; CHECK-NEXT: ishr r{{[0-9]+}}.x___, [[C]].x, in0.y
define i32 @shifts(i32 %a, i32 %b, i32 %c) {
entry:
  %m = and i32 %b, 31
  %s = shl i32 %a, %m
  %is = icmp eq i32 %c, 0
  br i1 %is, label %then, label %end
then:
  %u = ashr i32 %c, %m
  %v = lshr i32 %s, %m
  %w = add i32 %u, %v
  br label %end
end:
  %r = phi i32 [ %s, %entry ], [ %w, %then ]
  ret i32 %r
}

; The mask has taken the place of what it was made of.
; CHECK-LABEL: _outline ; in_place
; CHECK: imul [[P:r[0-9]+.x]]___, in0.x, in0.y
; CHECK-NEXT: ishl r{{[0-9]+}}.x___, in0.x, [[P]]
; CHECK-LABEL: _outline ; itself
; CHECK: iand
; CHECK-NEXT: ishl
define i32 @in_place(i32 %a, i32 %b) {
  %p = mul i32 %a, %b
  %m = and i32 %p, 31
  %s = shl i32 %a, %m
  ret i32 %s
}
define i32 @itself(i32 %a, i32 %b) {
  %p = mul i32 %a, %b
  %m = and i32 %p, 31
  %s = shl i32 %m, %m
  ret i32 %s
}

; Of 64 bits, the mask clears the upper half: a shift of its lanes needs it.
; CHECK-LABEL: _outline ; halves
; CHECK: iand [[M:r[0-9]+]].xy__, in0.zwzw, l
; CHECK-NEXT: ishl r{{[0-9]+}}.xy__, in0.xyxy, [[M]].xyxy
define <2 x i32> @halves(<2 x i32> %a, i64 %b) {
  %m = and i64 %b, 31
  %lanes = bitcast i64 %m to <2 x i32>
  %s = shl <2 x i32> %a, %lanes
  ret <2 x i32> %s
}

; CHECK-LABEL: _outline ; call
; CHECK: mov r1.x___, r{{[0-9]+}}.x
; CHECK-NEXT: mcall(1024) (r1), (r1) ; lanes
; CHECK-NEXT: iadd r{{[0-9]+}}.x___, r1.x, r{{[0-9]+}}.x
define i32 @call(i32 %a, <4 x i32> addrspace(1)* %p) {
  %r = call i32 @lanes(<4 x i32> addrspace(1)* %p)
  %s = add i32 %r, %a
  ret i32 %s
}
