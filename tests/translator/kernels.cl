// What back end and host are told of a kernel.
// RUN: %ir --march=gpu %s | FileCheck %s
// RUN: %ir --march=gpu %s | grep -c 'annotations.__OpenCL_k_kernel =' | grep -x 5
// RUN: %ir --march=x86-64 %s | FileCheck --check-prefix=HOST %s
// RUN: for o in -w --spir; do %ir $o --emit=spir %s | FileCheck --check-prefix=SPIR %s; done

// CHECK-NOT: @llvm.{{.*}}k_kernel
// CHECK: @llvm.readonlypointer.annotations.__OpenCL_k_kernel = global [1 x i8*] 
// CHECK: @llvm.signedOrSignedpointee.annotations.__OpenCL_k_kernel = global [1 x i8*]
// CHECK: @llvm.restrictpointer.annotations.__OpenCL_k_kernel = global [1 x i8*]
// CHECK: @llvm.argtypename.annotations.__OpenCL_k_kernel = global [1 x i8*]
// CHECK: @llvm.argtypeconst.annotations.__OpenCL_k_kernel = global [1 x i8*]
// CHECK: @k_cllocal_buffer = internal addrspace(3) global [16 x i32]
// CHECK: @sgv = {{.*}} c"RWG64,1,1HWG8,8,1VTHchar4\00"
// CHECK: @lvgv = internal constant [1 x i8*] {{.*}}@k_cllocal_buffer
// CHECK: @llvm.global.annotations = appending global [2 x
// CHECK: define void @__OpenCL_k_kernel(i32 addrspace(1)* noalias %p)
// HOST-DAG: define void @__OpenCL_k_stub(i8* %_stubArgs)
// SPIR: !0 = !{{{.*}}, !1, !2, !3, !4}
// SPIR-NEXT: !1 = !{!"work_group_size_hint", i32 8, i32 8, i32 1}
// SPIR-NEXT: !2 = !{!"reqd_work_group_size", i32 64, i32 1, i32 1}
// SPIR-NEXT: !3 = !{!"vec_type_hint", <4 x i8> undef, i1 true}
// SPIR-NEXT: !4 = !{!"cl-kernel-arg-info", !5, !6, !7, !8}
kernel __attribute__((reqd_work_group_size(64, 1, 1))) __attribute__((work_group_size_hint(8, 8, 1), vec_type_hint(char4)))
void k(global const int* restrict p) {
  local int buffer[16];
  buffer[p[0]] = p[1];
}

// A row a parameter, one with the name of its type; the last row is empty.
// HOST-DAG: @__OpenCL_m_metadata = {{.*}} i64 144, i64 0, {{.*}}[5 x {{.*}}> <{ i32 7, i32 3, i32 0, {{.*}}> <{ i32 0, i32 0, i32 0, {{.*}}> <{ i32 3, i32 0, i32 0, {{.*}}> <{ i32 0, i32 0, i32 0, {{.*}}> zeroinitializer]
kernel void m(global float* p, int n) { p[n] = n; }

// What always becomes part of its callers is still there for those in other programs.
// HOST-DAG: define i32 @next(i32 %x)
__attribute__((always_inline)) int next(int x) { return x + 1; }

// A structure with a volatile member is volatile, whichever way the program goes.
// RUN: %ir --march=gpu -DSTATE %s | grep 'volatilepointer.annotations.__OpenCL_change_kernel' >/dev/null
// RUN: %ir --emit=spir -DSTATE %s | grep '"arg_type_qualifier", i32 4}' >/dev/null
#ifdef STATE
struct state { volatile int n; };
kernel void change(global struct state* s) { s->n = 1; }
#endif

// What a declaration says of a parameter holds for the definition behind it.
// RUN: %ir --march=gpu -DDECLARED %s | grep 'constpointer.annotations.__OpenCL_table_kernel = .*i32 64 ' >/dev/null
#ifdef DECLARED
kernel void table(constant int* c __attribute__((max_constant_size(64))));
kernel void table(constant int* c) {}
#endif
