// decltype(x) in front of "::", and as a base.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0 -Wf,--c++11" %s i32[18]:0 | FileCheck %s
// CHECK: i32[]:5,1,2,7,8,9,4,18,2,6,7,3,6,8,5,4,7,2
template <int N> struct V {
  enum { value = N };
  typedef int type;
  struct I { int x; };
  template <class U> struct X { enum { v = sizeof(U) + N }; };
  template <class U> static int s(U u) { return u + N; }
  int n;
  V(int k = 9) : n(k) { }
};
template <bool, class T = int> struct If { typedef T type; };
template <class T> struct If<false, T> { };
template <class T> typename If<decltype(T())::value == 5, int>::type f(T) { return 1; }
template <class T> typename If<decltype(T())::value != 5, int>::type f(T) { return 2; }
template <class T> auto g(T t) -> typename decltype(t)::type { return 7; }
template <class T> int h(T, typename decltype(T())::I * = 0) { return 8; }
template <class T> int h(...) { return 9; }
template <class T> struct D : decltype(T()) { D() : decltype(T())(4) { } int m() { return this->n; } };
template <class T> int k(T t) {
  typename decltype(t)::template X<char> x;
  return decltype(t)::template X<int>::v + decltype(t)::template s<int>(3) + sizeof(x);
}
enum class C { a, b, c };
namespace N { V<6> v; }
struct S { V<7> v; int m() { return decltype(v)::value; } decltype(V<3>())::type i; };
template <class T> struct Kind { enum { n = 0 }; };
template <class T> struct Kind<T &> { enum { n = 1 }; };
template <class T> struct Kind<T &&> { enum { n = 2 }; };
S &&given();
extern "C" void test(int *o) {
  V<5> t;
  V<4> u;
  C c = C::b;
  auto l = [&] { return decltype(t)::value; };
  decltype(t)::I i = {7};
  int decltype(i)::*p = &decltype(i)::x;
  int all[] = {decltype(t)::value, f(t), f(u), g(t), h(t), h<int>(3), D<V<3>>().m(), k(t), (int)decltype(c)::c,
               decltype(N::v)::value, S().m(), decltype(t.n)(3), decltype(t)(6).n, sizeof(S), l(),
               (decltype(t)::type)4.5f, i.*p,
               10 * Kind<decltype(given().v)>::n + Kind<decltype((V<7> &&)given().v)>::n};
  for (int n = 0; n < 18; ++n) o[n] = all[n];
}
