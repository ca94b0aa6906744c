; Local arrays of structures, arrays and wide numbers fall apart when their elements are read in parts.
; RUN: %opt -p zor-scalar-repl-array-elem %s | FileCheck %s

; CHECK-DAG: @structures3 = internal addrspace(3) global [32 x i32]
; CHECK-DAG: @arrays1 = internal addrspace(3) global [64 x float]
; CHECK-DAG: @doubles = internal addrspace(3) global [32 x double]
; CHECK-DAG: @vectors3 = internal addrspace(3) global [32 x i32]
; CHECK-DAG: @few = internal addrspace(3) global [33 x [2 x float]]
%s = type { double, i32, i32 }
@structures = internal addrspace(3) global [32 x %s] zeroinitializer
@arrays = internal addrspace(3) global [64 x [2 x float]] zeroinitializer
@doubles = internal addrspace(3) global [32 x double] zeroinitializer
@vectors = internal addrspace(3) global [32 x <2 x double>] zeroinitializer
@few = internal addrspace(3) global [33 x [2 x float]] zeroinitializer

; CHECK-LABEL: @structure(
; CHECK: [[WORDS:%[0-9]+]] = bitcast double {{%[0-9]+}} to <2 x i32>
; CHECK: [[HIGH:%[0-9]+]] = extractelement <2 x i32> [[WORDS]], i64 1
; CHECK: store i32 [[HIGH]],
; CHECK: [[WORDS:%[0-9]+]] = insertelement <2 x i32> {{%[0-9]+}}, i32 {{%[0-9]+}}, i64 1
; CHECK: bitcast <2 x i32> [[WORDS]] to double
define i32 @structure(%s %x, i32 %i) {
  %p = getelementptr [32 x %s], [32 x %s] addrspace(3)* @structures, i32 0, i32 %i
  store %s %x, %s addrspace(3)* %p
  %q = getelementptr %s, %s addrspace(3)* %p, i32 1
  %v = load %s, %s addrspace(3)* %q
  %r = extractvalue %s %v, 1
  ret i32 %r
}
define float @array(i32 %i) {
  %p = getelementptr [64 x [2 x float]], [64 x [2 x float]] addrspace(3)* @arrays, i32 0, i32 %i
  %v = load [2 x float], [2 x float] addrspace(3)* %p
  %r = extractvalue [2 x float] %v, 1
  %pf = getelementptr [33 x [2 x float]], [33 x [2 x float]] addrspace(3)* @few, i32 0, i32 %i
  %vf = load [2 x float], [2 x float] addrspace(3)* %pf
  %rf = extractvalue [2 x float] %vf, 1
  %s = fadd float %r, %rf
  ret float %s
}
define double @wide(i32 %i) {
  %p = getelementptr [32 x double], [32 x double] addrspace(3)* @doubles, i32 0, i32 %i
  %v = load double, double addrspace(3)* %p
  %pv = getelementptr [32 x <2 x double>], [32 x <2 x double>] addrspace(3)* @vectors, i32 0, i32 %i
  %vv = load <2 x double>, <2 x double> addrspace(3)* %pv
  %r = extractelement <2 x double> %vv, i32 1
  %s = fadd double %r, %v
  ret double %s
}
