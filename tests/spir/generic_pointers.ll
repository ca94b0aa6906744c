; On hosts all memory is one: a generic pointer is any other, and fences for it are those for local memory.
; RUN: %run %s i32[]:5,6 | FileCheck %s
; CHECK: i32[]:1,5
declare i32 @_Z9get_fencePU3AS4v(i8 addrspace(4)*)
declare i32 addrspace(1)* @_Z9to_globalPU3AS4i(i32 addrspace(4)*)
define void @f(i32 addrspace(4)* %p) {
  %fence = call i32 @_Z9get_fencePU3AS4v(i8 addrspace(4)* null)
  %global = call i32 addrspace(1)* @_Z9to_globalPU3AS4i(i32 addrspace(4)* %p)
  %second = getelementptr i32, i32 addrspace(1)* %global, i32 1
  %old = load i32, i32 addrspace(1)* %global
  store i32 %old, i32 addrspace(1)* %second
  store i32 %fence, i32 addrspace(1)* %global
  ret void
}
