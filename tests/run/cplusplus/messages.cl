// What only shows while C++ becomes C: a base too far away for its table, a function that is called and nowhere.
// RUN: not %fe --opencl=0 --c++ --display_error_number -DFAR %s 2>&1 | FileCheck -check-prefix=FAR %s
// RUN: not %run -k test -o "-Wf,--opencl=0 -x vuz++" %s i32:3 2>&1 | FileCheck %s
// FAR: #1257
// CHECK: Warning: '{{.*}}' is called but not defined.
// CHECK: can't be loaded
#ifdef FAR
struct A { char c[40000]; virtual void f(); };
struct B { virtual void g(); };
struct C : A, B { void g(); };
void C::g() {}
void f() { C c; }
#else
typedef __typeof__(sizeof 0) size_t;
void *operator new(size_t);
extern "C" int test(int n) { return *new int(n); }
#endif
