; Accesses to memory, and what is told of the pointers behind them.
; RUN: %il %s | FileCheck --check-prefixes CHECK,ALIAS %s
; RUN: %il -f +noalias %s | FileCheck --check-prefixes CHECK,OWN %s
target triple = "zoril-pc-unknown-zoropencl"

; A row more than the bytes need.
; CHECK: dcl_cb cb1[7]
; What one pointer doesn't write, another may, unless the program says that none does.
; ALIAS: ;pointer:read:i32:1:1:0:uav:11:4:RW
; ALIAS-NEXT: ;pointer:promised:i32:1:1:16:uav:11:4:RO
; ALIAS-NEXT: ;pointer:table:i32:1:1:32:c:11:4:RO
; ALIAS-NEXT: ;pointer:written:i32:1:1:48:uav:11:4:RW
; OWN: ;pointer:read:i32:1:1:0:uav:12:4:RO
; OWN-NEXT: ;pointer:promised:i32:1:1:16:uav:13:4:RO
; OWN-NEXT: ;pointer:table:i32:1:1:32:c:14:4:RO
; OWN-NEXT: ;pointer:written:i32:1:1:48:uav:15:4:RW
; CHECK: ;sampler:s:0:0:0
; CHECK: mdef
; ALIAS-NEXT: dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
; OWN-NEXT: dcl_typeless_uav_id(12)_stride(4)_length(4)_access(read_only)
; OWN-NEXT: dcl_typeless_uav_id(13)_stride(4)_length(4)_access(read_only)
; OWN-NEXT: dcl_typeless_uav_id(14)_stride(4)_length(4)_access(read_only)
; OWN-NEXT: dcl_typeless_uav_id(15)_stride(4)_length(4)_access(read_write)
; CHECK-NEXT: mov
define void @__OpenCL_k_kernel(i32 addrspace(1)* %read, i32 addrspace(1)* %promised, i32 addrspace(2)* %table, i32 addrspace(1)* %written, <4 x i8> %v, i32 %s) {
  %a = load i32, i32 addrspace(1)* %read
  %b = load i32, i32 addrspace(1)* %promised
  %c = load i32, i32 addrspace(2)* %table
  %ab = xor i32 %a, %b
  %abc = xor i32 %ab, %c
  store i32 %abc, i32 addrspace(1)* %written
  ret void
}

; Through a pointer that lies in memory, code may get to what others point to.
; CHECK: ;pointer:node:struct:1:1:0:uav:11:8:RW
; CHECK-NEXT: ;pointer:other:i32:1:1:16:uav:11:4:RW
%Node = type { i32, [1 x i32 addrspace(1)*] }
define void @__OpenCL_n_kernel(%Node addrspace(1)* %node, i32 addrspace(1)* %other) {
  %place = getelementptr %Node, %Node addrspace(1)* %node, i32 0, i32 1, i32 0
  %p = load i32 addrspace(1)*, i32 addrspace(1)* addrspace(1)* %place
  %v = load i32, i32 addrspace(1)* %other
  store i32 %v, i32 addrspace(1)* %p
  ret void
}

; Local memory gives eight bytes at a time where it can.
; CHECK: func {{.*}} ; local
; CHECK-COUNT-2: lds_load64_id
; CHECK: lds_load_id
; CHECK-NEXT: lds_load_id
; CHECK-NOT: lds_load
; CHECK: endfunc
define i64 @local(<2 x i64> addrspace(3)* %p, i64 addrspace(3)* %packed) {
  %v = load <2 x i64>, <2 x i64> addrspace(3)* %p
  %a = extractelement <2 x i64> %v, i32 0
  %b = extractelement <2 x i64> %v, i32 1
  %c = load i64, i64 addrspace(3)* %packed, align 4
  %ab = xor i64 %a, %b
  %abc = xor i64 %ab, %c
  ret i64 %abc
}

; Volatile accesses keep their order, and nothing lies where null points.
; CHECK: func {{.*}} ; visible
; CHECK: fence_lds_memory
; CHECK-NEXT: uav_raw_load
; CHECK-NEXT: fence_lds_memory
; CHECK-NOT: uav
; CHECK: endfunc
define i32 @visible(i32 addrspace(1)* %p) {
  %a = load volatile i32, i32 addrspace(1)* %p
  %zero = load i32, i32 addrspace(1)* null
  store i32 %a, i32 addrspace(1)* null
  %b = add i32 %a, %zero
  ret i32 %b
}

; CHECK: func {{.*}} ; without_zero
; CHECK: endfunc
define i64 @without_zero() {
  %a = load x86_mmx, x86_mmx addrspace(1)* null
  %b = bitcast x86_mmx %a to i64
  ret i64 %b
}

@name = internal constant [9 x i8] c"promised\00"
@s = internal constant [2 x i8] c"s\00"
@sgv = internal constant [1 x i8] zeroinitializer
@llvm.readonlypointer.annotations.__OpenCL_k_kernel = global [1 x i8*] [i8* getelementptr ([9 x i8], [9 x i8]* @name, i32 0, i32 0)]
@llvm.sampler.annotations.__OpenCL_k_kernel = global [1 x i8*] [i8* getelementptr ([2 x i8], [2 x i8]* @s, i32 0, i32 0)]
@llvm.global.annotations = appending global [2 x { i8*, i8* }] [
  { i8*, i8* } { i8* bitcast (void (i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(2)*, i32 addrspace(1)*, <4 x i8>, i32)* @__OpenCL_k_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) },
  { i8*, i8* } { i8* bitcast (void (%Node addrspace(1)*, i32 addrspace(1)*)* @__OpenCL_n_kernel to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) }], section "llvm.metadata"
