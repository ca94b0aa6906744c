// Functions for references of both kinds, and for pointers to members whose type is a template's parameter.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0 -Wf,--c++11" %s i32[12]:0 | FileCheck %s
// CHECK: i32[]:3,4,5,6,2,2,1,2,1,1,3,4
typedef int F(int);
struct A { int n; F f; decltype(f) g; };
int A::f(int x) { return x + n; }
int A::g(int x) { return x; }
int c(int x) { return x; }
int take(int (&&f)(int)) { return f(3); }
template <class T> int constant(const T &&f) { return f(4); }
template <class T> int any(T &&f) { return f(5); }
F &&named = c;
int which(int (&&)(int)) { return 1; }
int which(int (&)(int)) { return 2; }
template <class T> int pack(const T &&) { return 1; }
template <class... T> int pack(T...) { return 2; }
template <class R, class T> int member(R T::*) { static int calls; return ++calls; }
extern "C" void test(int *o) {
  A a = {1};
  int (A::*p)(int) = &A::g;
  int all[] = {take(c), constant(c), any(c), named(6), which(c), which(static_cast<F &&>(c)), member(p), member(&A::f),
               member(&A::n), pack(c), a.f(2), (a.*p)(4)};
  for (int i = 0; i < 12; ++i) o[i] = all[i];
}
