// What only shows while C++ becomes C: a base too far away for its table, a function that is called and nowhere, the
// address of a function on a device that has none.
// RUN: not %fe --opencl=0 --c++ --display_error_number -DFAR %s 2>&1 | FileCheck -check-prefix=FAR %s
// RUN: not %run -k test -o "-Wf,--opencl=0 -x vuz++" %s i32:3 2>&1 | FileCheck %s
// RUN: for spir in "" ZOR_OPENCL_SPIR=1; do ! env $spir %run -t deverel -k k -o "-DADDRESS -w -x vuz++" %s i32:0 i32[1]:0; done \
// RUN:   2>&1 | FileCheck -check-prefix=ADDRESS %s
// FAR: #1257
// ADDRESS-COUNT-2: line [[@LINE+12]]: error: function "one": this device
// CHECK: Warning: '{{.*}}' is called but not defined.
// CHECK: can't be loaded
#ifdef FAR
struct A { char c[40000]; virtual void f(); };
struct B { virtual void g(); };
struct C : A, B { void g(); };
void C::g() {}
void f() { C c; }
#elif defined ADDRESS
struct S { int one() { return 1; } int two() { return 2; } };
kernel void k(int n, global int *out) {
  int (S::*chosen)() = &S::one;
  if (n) chosen = &S::two;
  out[0] = chosen == &S::one;
}
#else
typedef __typeof__(sizeof 0) size_t;
void *operator new(size_t);
extern "C" int test(int n) { return *new int(n); }
#endif
