// The types of member functions as arguments of templates.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0 -Wf,--c++11" %s i32[8]:0 | FileCheck %s
// CHECK: i32[]:1,2,2,3,1,2,3,3
template <class T> struct F { enum { v = 0 }; };
template <class R, class... A> struct F<R(A...)> { enum { v = 1 }; };
template <class R, class... A> struct F<R(A...) const> { enum { v = 2 }; };
template <class R, class... A> struct F<R(A..., ...)> { enum { v = 3 }; };
template <class R, class... A> struct F<R(A..., ...) const> { enum { v = 4 }; };
template <class T> struct P;
template <class C, class T> struct P<T C::*> { typedef T type; };
typedef int Const(int) const;
struct S {
  int f(int);
  int g(int) const;
  int h(int, ...);
  Const k;
};
int S::k(int x) const { return x; }
extern "C" void test(int *o) {
  int all[] = {F<int(int)>::v, F<int(int) const>::v, F<Const>::v, F<int(int, ...)>::v, F<P<decltype(&S::f)>::type>::v,
               F<P<decltype(&S::g)>::type>::v, F<P<decltype(&S::h)>::type>::v, S().k(3)};
  for (int i = 0; i < 8; ++i) o[i] = all[i];
}
