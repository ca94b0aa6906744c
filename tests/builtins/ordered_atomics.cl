// OpenCL 2.0's atomics, with every order and scope.
// RUN: %run -g 8 -l 4 -o '-cl-std=CL2.0 -w' %s i32[16]:0 f32[2]:1 | FileCheck %s
// RUN: env ZOR_OPENCL_SPIR=1 %run -g 8 -l 4 -o '-cl-std=CL2.0 -w' %s i32[16]:0 f32[2]:1 | FileCheck %s
// RUN: %run -g 8 -l 4 -o '-cl-std=CL2.0 -w -O0' %s i32[16]:0 f32[2]:1 | FileCheck %s
// RUN: %spircc --today -cl-std=CL2.0 %s > %t.ll && %run -g 8 -l 4 %t.ll i32[16]:0 f32[2]:1 | FileCheck %s
// CHECK:      i32[]:32,36,7,-1,28,255,0,8,4,4,5,1,0,3,6,0
// CHECK-NEXT: f32[]:2.5,1
kernel void k(volatile global atomic_int* o, global atomic_float* f) {
  const int i = get_global_id(0);
  local atomic_int l;
  if (!get_local_id(0)) atomic_init(&l, 0);
  barrier(CLK_LOCAL_MEM_FENCE);
  atomic_fetch_add(o, 1);
  atomic_fetch_add_explicit(o, 1, memory_order_relaxed);
  atomic_fetch_add_explicit(o, 1, memory_order_acq_rel, memory_scope_device);
  atomic_fetch_add_explicit(o, 1, i & 1 ? memory_order_release : memory_order_acquire, memory_scope_work_group);
  atomic_fetch_add(&l, 1);
  int known = atomic_load_explicit(o + 1, memory_order_relaxed);
  while (!atomic_compare_exchange_weak(o + 1, &known, known + i + 1)) {}
  atomic_fetch_max(o + 2, i);
  atomic_fetch_min((global atomic_uint*)(o + 3), i - 1);    // unsigned: -1 is large, but 0 is there
  if (i == 7) atomic_store(o + 3, -1);
  atomic_fetch_max((global atomic_uint*)(o + 3), i);
  atomic_fetch_sub(o + 4, -i);
  atomic_fetch_or(o + 5, 1 << i);
  atomic_fetch_xor(o + 6, 5);
  atomic_fetch_add(o + 7, atomic_flag_test_and_set((global atomic_flag*)(o + 8 + i % 4)) ? 2 : 0);
  atomic_work_item_fence(CLK_GLOBAL_MEM_FENCE, memory_order_seq_cst, memory_scope_device);
  barrier(CLK_LOCAL_MEM_FENCE | CLK_GLOBAL_MEM_FENCE);
  if (i == 7) {
    atomic_store(o + 8, atomic_load(&l));
    atomic_store_explicit(o + 9, 4, memory_order_release);
    atomic_store_explicit(o + 10, 5, memory_order_seq_cst, memory_scope_all_svm_devices);
    atomic_flag_clear((global atomic_flag*)(o + 12));
    float before = atomic_exchange(f, 2.5f);
    int wrong = 3;
    atomic_store(o + 13, atomic_compare_exchange_strong(o + 9, &wrong, 9) ? 0 : 3);
    atomic_store(o + 14, wrong + (before == 1) * 2);
  }
}
