; Signed sums may wrap around when the option says so, unless the pass that does it is left out. Others don't exist.
; RUN: for o in '' -Wb,-ignore-signed-overflow=false -Wb,-leave-out=gvn:wrap-over \
; RUN:   -Wb,-ignore-signed-overflow=false,-leave-out=gvn:wrap-around; do %opt -o "$o" %s 2>&1; done | FileCheck %s
; CHECK: ret i1 true
; CHECK: icmp ne i32 %a, 2147483647
; CHECK: There is no pass 'wrap-over'.
; CHECK: ret i1 true
define i1 @f(i32 %a) {
  %s = add nsw i32 %a, 1
  %c = icmp sgt i32 %s, %a
  ret i1 %c
}
