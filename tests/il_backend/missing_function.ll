; What an instruction needs and the target lacks ends the compile with its name.
; RUN: not --crash %il %s 2>&1 | FileCheck %s
; CHECK: GPUs have no function sin
target triple = "zoril-pc-unknown-zoropencl"
declare double @llvm.sin.f64(double)
define double @f(double %x) {
  %y = call double @llvm.sin.f64(double %x)
  ret double %y
}
