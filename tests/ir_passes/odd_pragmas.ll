; Notes at a loop's branch that aren't what the translator writes mean nothing.
; RUN: %opt %s | FileCheck %s
; CHECK-LABEL: define void @f
; CHECK-NOT: llvm.loop
define void @f(i32* %p, i32 %n) {
entry:
  br label %a
a:
  %i = phi i32 [ 0, %entry ], [ %i1, %a ]
  %q = getelementptr i32, i32* %p, i32 %i
  store volatile i32 %i, i32* %q
  %i1 = add i32 %i, 1
  %m = icmp ult i32 %i1, %n
  br i1 %m, label %a, label %b, !LoopPragmaInfo !0
b:
  %k = phi i32 [ 0, %a ], [ %k1, %b ]
  %r = getelementptr i32, i32* %p, i32 %k
  store volatile i32 %k, i32* %r
  %k1 = add i32 %k, 1
  %l = icmp ult i32 %k1, %n
  br i1 %l, label %b, label %done, !LoopPragmaInfo !1
done:
  ret void
}
; No pragma unrolls a loop of unknown length, one that another compiler has read neither.
; CHECK-LABEL: define void @g
; CHECK-COUNT-1: store
; CHECK-NOT: store
define void @g(i32* %p, i32 %n) {
entry:
  br label %a
a:
  %i = phi i32 [ 0, %entry ], [ %i1, %a ]
  %q = getelementptr i32, i32* %p, i32 %i
  store volatile i32 %i, i32* %q
  %i1 = add i32 %i, 1
  %m = icmp ult i32 %i1, %n
  br i1 %m, label %a, label %done, !llvm.loop !2
done:
  ret void
}
!0 = !{!"k.cl"}
!1 = !{i32 7, !"12", null, i64 99999999999, !1}
!2 = distinct !{!2, !3}
!3 = !{!"llvm.loop.unroll.count", i32 4}
