; Signed sums may wrap around when the option says so.
; RUN: for o in '' -Wb,-ignore-signed-overflow=false; do %opt -o "$o" %s; done | FileCheck %s
; CHECK: ret i1 true
; CHECK: icmp ne i32 %a, 2147483647
define i1 @f(i32 %a) {
  %s = add nsw i32 %a, 1
  %c = icmp sgt i32 %s, %a
  ret i1 %c
}
