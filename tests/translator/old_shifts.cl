/* In K&R C the count of a shift decides about its type, too, also when the result is assigned.
   RUN: %ir --opencl=0 --old_c --march=x86-64 %s | FileCheck %s
   CHECK-LABEL: define i64 @left
   CHECK:       shl i64
   CHECK-LABEL: define i32 @right
   CHECK:       lshr i32
*/
long left(l, i) long l; int i; { return l <<= i; }
int right(i, u) int i; unsigned u; { return i >>= u; }
