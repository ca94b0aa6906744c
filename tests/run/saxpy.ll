; RUN: %run %s f32:3 f32[]:1,2,3 f32[]:10,20,30 i32:3 | FileCheck %s
; CHECK: f32[]:1,2,3
; CHECK-NEXT: f32[]:13,26,39
define void @saxpy(float %a, float* %x, float* %y, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %px = getelementptr float, float* %x, i32 %i
  %py = getelementptr float, float* %y, i32 %i
  %vx = load float, float* %px
  %vy = load float, float* %py
  %ax = fmul float %a, %vx
  %sum = fadd float %ax, %vy
  store float %sum, float* %py
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %done
done:
  ret void
}
