; Vectors of bytes and shorts: memory has them packed, and one access brings them all. Nothing goes through private
; memory, and a copy is a copy of words.
; RUN: %il -f +macro-call %s | FileCheck %s

; CHECK-LABEL: _outline ; copy
; CHECK: uav_raw_load_id(11) [[WORD:r[0-9]+]].x___
; CHECK-NEXT: uav_raw_store_id(11) mem0.x___, r{{[0-9]+}}.x, [[WORD]].x
; CHECK: mend ; copy
define void @copy(<4 x i8> addrspace(1)* %to, <4 x i8> addrspace(1)* %from) {
  %x = load <4 x i8>, <4 x i8> addrspace(1)* %from
  store <4 x i8> %x, <4 x i8> addrspace(1)* %to
  ret void
}

; CHECK-LABEL: _outline ; add
; CHECK-NOT: load
; CHECK: uav_raw_load_id(11) r{{[0-9]+}}.xy__
; CHECK-NOT: load
; CHECK: mend ; add
define <4 x i32> @add(<4 x i16> addrspace(1)* %from) {
  %x = load <4 x i16>, <4 x i16> addrspace(1)* %from
  %wide = sext <4 x i16> %x to <4 x i32>
  ret <4 x i32> %wide
}

; CHECK-LABEL: _outline ; cast
; CHECK-NOT: _id(8)
; CHECK: mend ; cast
define i32 @cast(<4 x i8> %x, <2 x i16> %y) {
  %a = bitcast <4 x i8> %x to i32
  %b = bitcast <2 x i16> %y to i32
  %c = xor i32 %a, %b
  %d = bitcast i32 %c to <4 x i8>
  %e = add <4 x i8> %d, %x
  %f = bitcast <4 x i8> %e to <2 x i16>
  %g = add <2 x i16> %f, %y
  %h = bitcast <2 x i16> %g to i32
  ret i32 %h
}

; LLVM widens lanes that end up this far apart, and forgets that they have no registers of their own.
; CHECK-LABEL: _outline ; spread
; CHECK: mend ; spread
define <4 x i16> @spread(<4 x i16> %x) {
  %r = shufflevector <4 x i16> %x, <4 x i16> undef, <4 x i32> <i32 0, i32 undef, i32 1, i32 undef>
  ret <4 x i16> %r
}

; Flags that are compared with flags.
; CHECK-LABEL: _outline ; opposite
; CHECK: mend ; opposite
define <2 x i32> @opposite(<2 x i32> %x) {
  %flags = trunc <2 x i32> %x to <2 x i1>
  %are.clear = icmp eq <2 x i1> %flags, zeroinitializer
  %result = zext <2 x i1> %are.clear to <2 x i32>
  ret <2 x i32> %result
}
