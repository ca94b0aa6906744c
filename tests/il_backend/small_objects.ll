; Where no object spans a boundary of 4 GB, an offset is added to the lower word of a pointer alone.
; RUN: %il -f +macro-call,+64bitptr,+small-global-objects -O 2 %s | FileCheck %s
; CHECK: _outline ; f
; CHECK-NOT: i64add
; CHECK: mend ; f
target triple = "zoril64-pc-unknown-zoropencl"
define i32 @f(i32 addrspace(1)* %p, i32 %i) {
  %wide = sext i32 %i to i64
  %place = getelementptr i32, i32 addrspace(1)* %p, i64 %wide
  %x = load i32, i32 addrspace(1)* %place
  ret i32 %x
}

; CHECK: _outline ; bytes
; CHECK-NOT: i64add
; CHECK: mend ; bytes
define void @bytes(i8 addrspace(1)* %p, i16 addrspace(1)* %q, i32 %i) {
  %wide = sext i32 %i to i64
  %from = getelementptr i8, i8 addrspace(1)* %p, i64 %wide
  %x = load i8, i8 addrspace(1)* %from
  %y = zext i8 %x to i16
  %to = getelementptr i16, i16 addrspace(1)* %q, i64 %wide
  store i16 %y, i16 addrspace(1)* %to
  ret void
}
