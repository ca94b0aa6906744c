; What clang compiles with -O0 says that nobody may optimise it. Here the binary's options decide.
; RUN: %opt -o -O2 %s | FileCheck %s
; CHECK: define {{.*}}i32 @f()
; CHECK-NEXT: ret i32 7
define i32 @f() noinline optnone {
  %place = alloca i32
  store i32 3, i32* %place
  %x = load i32, i32* %place
  %y = call i32 @g(i32 %x)
  ret i32 %y
}
define internal i32 @g(i32 %x) noinline optnone {
  %y = add i32 %x, 4
  ret i32 %y
}
