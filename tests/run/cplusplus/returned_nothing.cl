// What returns nothing may return a call that gives nothing, with objects left to end. What nobody reads needn't be there.
// RUN: %run -k test -o '-w -x vuz++ -O0 -Wf,--opencl=0' %s i32[2]:0 | FileCheck %s
// RUN: %run -k test -o '-w -x vuz++ -Wf,--opencl=0 -Wf,--exceptions' %s i32[2]:0 | FileCheck %s
// CHECK: i32[]:16,7
static int n; struct A { ~A() { n = n * 2; } }; void g(int x) { n += x; } struct C { const int &r; };
void f(int x) { A a; return g(x); } void h(const C &c) { return g(c.r); } template <class T> struct S { static void k(T *h, T v, const C &c) { return g(v + c.r); } };
struct P { int a, b[3]; }; P *none() { ++n; return 0; }
void unread(int i) { none()->a; (void)none()->b[i]; *none(), i ? i : none()->a; for (*none(); i < 2; *none()) ++i; }
extern "C" void test(int *o) { n = 1; f(2); int x = 3; C c = {x}; h(c); S<int>::k(&x, 4, c); o[0] = n; unread(0); o[1] = n - o[0]; }
