; Local arrays lie in resources of their own, but for those that a pointer of another origin may reach. Arrays that one
; pointer may reach share one.
; RUN: %il -c deverel -O 1 %s | FileCheck %s
target triple = "zoril-pc-unknown-zoropencl"

; CHECK:      dcl_lds_id(2) 16
; CHECK-NEXT: dcl_lds_id(3) 24
; CHECK-NEXT: dcl_lds_id(1) 16
; CHECK:      ;memory:hwlocal:56
; CHECK:      mdef
; CHECK:      lds_store_id(2) [[A:r[0-9]+.x]],
; CHECK:      lds_store_id(3)
; CHECK:      lds_add_id(1)
; CHECK:      lds_load_id(2)
; CHECK:      mend
@a = internal addrspace(3) global [4 x i32] undef
@b = internal addrspace(3) global [2 x i32] undef
@c = internal addrspace(3) global [2 x i32] undef
@count = internal addrspace(3) global [4 x i32] undef
define void @__OpenCL_k_kernel(i32 addrspace(1)* %out, i32 %i, i1 %which) {
  %pa = getelementptr [4 x i32], [4 x i32] addrspace(3)* @a, i32 0, i32 %i
  store i32 %i, i32 addrspace(3)* %pa
  %bc = select i1 %which, [2 x i32] addrspace(3)* @b, [2 x i32] addrspace(3)* @c
  %pbc = getelementptr [2 x i32], [2 x i32] addrspace(3)* %bc, i32 0, i32 %i
  store i32 %i, i32 addrspace(3)* %pbc
  %old = call i32 @__atomic_add_li32(i32 addrspace(3)* getelementptr ([4 x i32], [4 x i32] addrspace(3)* @count, i32 0, i32 1), i32 1)
  %first = load i32, i32 addrspace(3)* getelementptr ([4 x i32], [4 x i32] addrspace(3)* @a, i32 0, i32 0)
  store i32 %first, i32 addrspace(1)* %out
  ret void
}
declare i32 @__atomic_add_li32(i32 addrspace(3)*, i32)

@sgv = internal constant [1 x i8] zeroinitializer
@lvgv = internal constant [4 x i8*] [
  i8* addrspacecast (i8 addrspace(3)* bitcast ([4 x i32] addrspace(3)* @a to i8 addrspace(3)*) to i8*),
  i8* addrspacecast (i8 addrspace(3)* bitcast ([2 x i32] addrspace(3)* @b to i8 addrspace(3)*) to i8*),
  i8* addrspacecast (i8 addrspace(3)* bitcast ([2 x i32] addrspace(3)* @c to i8 addrspace(3)*) to i8*),
  i8* addrspacecast (i8 addrspace(3)* bitcast ([4 x i32] addrspace(3)* @count to i8 addrspace(3)*) to i8*)]
@llvm.global.annotations = appending global [1 x { i8*, i8*, i8*, i8* }] [{ i8*, i8*, i8*, i8* } {
  i8* bitcast (void (i32 addrspace(1)*, i32, i1)* @__OpenCL_k_kernel to i8*),
  i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0), i8* null, i8* bitcast ([4 x i8*]* @lvgv to i8*) }], section "llvm.metadata"
