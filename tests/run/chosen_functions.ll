; Which function stands behind @f, a system's linker asks @choose. Nobody does so here, and hosts are told.
; RUN: not %run %s i32[]:1 2>&1 | FileCheck %s
; CHECK: 'f' is called but not defined
@f = ifunc i32 (), i32 ()* ()* @choose

define internal i32 @one() {
  ret i32 1
}
define internal i32 ()* @choose() {
  ret i32 ()* @one
}
define void @test(i32* %p) {
  %x = call i32 @f()
  store i32 %x, i32* %p
  ret void
}
