// What one inline function is promised about its pointer doesn't hold for another one's.
// RUN: %ir %s | FileCheck %s
// CHECK: load i32, i32 addrspace(1)* {{.*}}, align 4
// CHECK: load i32, i32 addrspace(1)* {{.*}}, align 16
// CHECK: load i32, i32 addrspace(1)* {{.*}}, align 8
inline int aligned(global int *p __attribute__((pointer_target_aligned(16)))) { int s = *p; p++; return s; }
inline int any(global int *p) { int s = *p; p++; return s; }
kernel void k(global int *o, global int *m) {
  o[1] = any(m + 3);
  o[0] = aligned(m);
}
kernel void multiple(global int *p __attribute__((pointer_target_aligned(24)))) { p[1] = *p; }
