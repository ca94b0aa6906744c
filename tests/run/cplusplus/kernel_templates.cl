// Instances of kernel templates are kernels, with their own sizes, local memory and names. So are inline functions.
// RUN: for k in sum_s sum_i plus named made outer in_header in_one_unit; do for t in "" "-t gpus"; do %run -k $k $t -g 2 -l 2 -o "-x vuz++" %s i32[]:1,2,0; done; done | FileCheck %s
// CHECK-COUNT-2: i32[]:65537,2,0
// CHECK-COUNT-2: i32[]:3,3,0
// CHECK-COUNT-2: i32[]:4,5,0
// CHECK-COUNT-2: i32[]:7,8,0
// CHECK-COUNT-2: i32[]:9,9,0
// CHECK-COUNT-2: i32[]:8,9,0
// CHECK-COUNT-2: i32[]:6,7,0
// CHECK-COUNT-2: i32[]:3,4,0
// RUN: env -u ZOR_OPENCL_SPIR %ir --c++ -g %s | FileCheck %s --check-prefix SIZES
// SIZES: RWG4,1,1
// SIZES: RWG2,1,1
// SIZES: !DISubprogram(name: "plus"
template <class T, int N> __attribute__((reqd_work_group_size(N, 1, 1))) kernel void sum(global T *a) {
  local T all[2];
  const int i = get_local_id(0);
  all[i] = a[i];
  barrier(CLK_LOCAL_MEM_FENCE);
  a[i] = all[0] + all[1];
}
template __attribute__((mangled_name(sum_s))) kernel void sum<short, 4>(global short *);
template __attribute__((mangled_name(sum_i))) kernel void sum<int, 2>(global int *);

template <int N> kernel void plus(global int *a) { a[get_global_id(0)] += N; }
template kernel void plus<3>(global int *);
template <> __attribute__((mangled_name(named))) kernel void plus<6>(global int *a) { a[get_global_id(0)] += 6; }
kernel void outer(global int *a) { plus<3>(a); plus<4>(a); }

int eight() __attribute__((mangled_name(other_name)));
extern "C" int other_name() { return 8; }
template <class T> void set(global T *a) { a[get_global_id(0)] = eight() + 1; }
template __attribute__((mangled_name(made))) kernel void set(global int *);

inline kernel void in_header(global int *a) { a[get_global_id(0)] += 5; }

namespace { struct Two { int operator()() const { return 2; } }; }
template <class F> kernel void add(global int *a) { a[get_global_id(0)] += F()(); }
template __attribute__((mangled_name(in_one_unit))) kernel void add<Two>(global int *);
