; RUN: %il %s | FileCheck --match-full-lines --strict-whitespace %s
;CHECK:mdef(16383)_out(1)_in(2)
;CHECK-NEXT:mov r0, in0
;CHECK-NEXT:mov r1, in1
;CHECK-NEXT:div_zeroop(infinity) r0.x___, r0.x, r1.x
;CHECK-NEXT:mov out0, r0
;CHECK-NEXT:mend
;CHECK-NEXT:il_cs_2_0
;CHECK-NEXT:dcl_cb cb0[15] ; Constant buffer that holds ABI data
;CHECK-NEXT:dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
;CHECK-NEXT:dcl_literal l1, 0x0000FFFF, 0xFFFFFFFE, 0x000000FF, 0xFFFFFFFC
;CHECK-NEXT:;$$$$$$$$$$
;CHECK-NEXT:endmain
;CHECK-NEXT:;DEBUGSTART
;CHECK:;DEBUGEND
;CHECK-EMPTY:
;CHECK-NEXT:end
target triple = "zoril-pc-unknown-zoropencl"
