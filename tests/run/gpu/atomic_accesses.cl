// Atomics by the library's names, as LLVM IR from outside may call them; nobody wants some of the results. What the IL has
// nothing for is refused by its name.
// RUN: %run -t gpus -o -w %s i32[]:5,0,0,5 | FileCheck %s
// CHECK: i32[]:5,6,9,7
// RUN: not %run -t deverel -o '-w -DMASKED' %s i32[]:5 2>&1 | FileCheck --check-prefix MASKED %s
// MASKED: llvm.ZORIL.atomic.mskor.li32
int __atomic_load_explicit_gi32(global int* p);
void __atomic_store_explicit_gi32(global int* p, int x);
void __atomic_xchg_gi32_noret(global int* p, int x);
void __atomic_cmpxchg_gi32_noret(global int* p, int old, int x);
int __atomic_mskor_li32(local int* p, int mask, int x);
kernel void k(global int* p) {
#ifdef MASKED
  local int x;
  p[0] = __atomic_mskor_li32(&x, 1, 2);
#else
  __atomic_store_explicit_gi32(p + 1, __atomic_load_explicit_gi32(p) + 1);
  __atomic_xchg_gi32_noret(p + 2, 9);
  __atomic_cmpxchg_gi32_noret(p + 3, 5, 7);
#endif
}
