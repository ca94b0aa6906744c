; Lanes may take thousands of cases apart: tests for them are a tree, whose depth is that of the masks that they need, also
; where nothing is optimised.
; RUN: for o in 0 2; do %il -O $o %s | FileCheck %s; done
; CHECK: func {{.*}}choose
; CHECK: ilt
; CHECK: endfunc
define i32 @choose(i32 %x) {
  switch i32 %x, label %none [
    i32 10, label %a
    i32 20, label %b
    i32 30, label %c
    i32 40, label %d
    i32 50, label %e
    i32 60, label %f
    i32 70, label %g
    i32 80, label %h
  ]
a:
  ret i32 7
b:
  ret i32 5
c:
  ret i32 9
d:
  ret i32 2
e:
  ret i32 4
f:
  ret i32 3
g:
  ret i32 8
h:
  ret i32 6
none:
  ret i32 0
}
