; Library functions ask how exact they must be.
; RUN: for o in -cl-fast-relaxed-math '-cl-fast-relaxed-math -cl-denorms-are-zero' ''; do %opt -l -o "$o" %s; done \
; RUN:   | grep -A2 'define.*__option_mask' | FileCheck %s
; CHECK: ret i32 15
; CHECK: ret i32 47
; CHECK: ret i32 0
declare i32 @__option_mask()
define i32 @k() {
  %mask = call i32 @__option_mask()
  ret i32 %mask
}
