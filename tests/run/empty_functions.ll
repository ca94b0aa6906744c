; A function without an instruction has an address, too, even where nothing lies beside it.
; RUN: %run -o -O2 %s i32[]:3 | FileCheck %s
; CHECK: i32[]:1
define internal i32 @never() cold {
  unreachable
}
define internal i32 @one() noinline {
  ret i32 1
}
define void @k(i32* %p) {
  %x = load i32, i32* %p
  %is.five = icmp eq i32 %x, 5
  %f = select i1 %is.five, i32 ()* @never, i32 ()* @one
  %y = call i32 %f()
  store i32 %y, i32* %p
  ret void
}
