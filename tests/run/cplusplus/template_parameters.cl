// Packs of a class in its member templates, inside and outside, also as types of their parameters; packs of members and
// functions; default arguments of parameters that are templates;
// defaults in the names of the declaration that gives them, though a later one names the parameters otherwise.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0 -Wf,--c++11" %s i32[30]:0 | FileCheck %s
// CHECK: i32[]:1,2,5,5,9,1,4,22,109,24,2,3,9,9,9,7,18,36,18,10,7,0,1,301,122,92,504,5,9,13
template <class... T> struct Row { };
template <class T, class... U> struct K {
  template <class I> struct J { static int g() { return 1; } };
  template <class I> struct L { static int g(); static int n; template <class Q> int m(Q); };
  template <class I> static int f(Row<T, U...>, I *) { return 20 + sizeof(I); }
  template <class I> static int g(I i, U... u) { return h(u...) + sizeof(I); }
  template <class I> int m(I (*)(U...)) { return sizeof...(U) * 10 + sizeof(I); }
  static int h() { return 0; }
  template <class A, class... B> static int h(A a, B... b) { return a + 2 * h(b...); }
  template <class I, class = Row<U...>> struct D { enum { v = 1 }; };
  template <class I> struct D<I *, Row<U...>> { enum { v = 2 }; };
  template <class I> struct D<I &, Row<T, U...>> { enum { v = 3 }; };
  template <class I> K(I i, U... u) : n(h(u...) + i) { }
  K() : n(0) { }
  int n;
};
template <class T, class... U> template <class I> struct K<T, U...>::J<I *> { static int g() { return 2; } };
template <class T, class... U> template <class I> int K<T, U...>::L<I>::g() { return 3 + sizeof...(U); }
template <class T, class... U> template <class I> int K<T, U...>::L<I>::n = 5 + sizeof...(U);
template <class T, class... U> template <class I> template <class Q> int K<T, U...>::L<I>::m(Q) { return 7 + sizeof...(U) + sizeof(Q); }
template <class T> struct M { template <class... I> struct J { static int g() { return 1; } }; };
template <class T> template <class I, class... R> struct M<T>::J<I *, R...> { static int g() { return 2 + sizeof...(R); } };
int function(char, int) { return 1; }

template <class U, class V> struct P { U u; V v[8]; };
template <class U, class V = long> struct Q { U u; V v[8]; };
template <class U, int N> struct R { U u[N]; };
template <template <class U, class V = char> class C> struct X { static int g() { return sizeof(C<char>); } };
template <template <class U, int N = 7> class C> struct Y { static int g() { return sizeof(C<char>); } };
template <template <class U, class V = U> class C> struct Z { static int g() { return sizeof(C<short>); } };
template <class T, template <class U, class V = T> class C> struct W { C<char> c; };
template <template <class U, class V = char> class C> int both() { return sizeof(C<char>) + X<C>::g(); }
template <template <class U, class V = char> class C, class T> int taken(C<T> *) { return sizeof(C<T>); }

template <class... T> struct Types {
  template <T... t> struct Values { enum { count = sizeof...(t) }; static int sum() { int s = 0, all[] = {s += t...}; return s; } };
  template <class U, T... t> struct After { enum { count = sizeof...(t) }; };
};
struct Point { int x, y, z; };
template <int Point::*... member> int number(const Point &p) { int r = 0, all[] = {r = r * 100 + p.*member...}; return r; }
template <int (*...f)(int)> int call() { int r = 0, all[] = {r = r * 10 + f(1)...}; return r; }
int one(int i) { return i; }
int two(int i) { return i + 1; }

struct D { enum { n = 7 }; };
template <class C> struct Traits { enum { n = sizeof(C) }; };
template <class C, class T = Traits<C>, int n = T::n + D::n> struct Renamed;
template <class D, class C, int n> struct Renamed { enum { v = n * 10 + C::n }; };
template <class T, T n, class U> struct Spread;
template <class A, A b, class C = Traits<A> > struct Spread;
template <class T, T a = 5, class B> struct Spread;
template <class X, X Y, class Z> struct Spread { enum { v = Y * 100 + Z::n }; };
template <template <class> class C, class T = C<int> > struct Taking;
template <template <class> class T, class C> struct Taking { enum { v = C::n + sizeof(T<int>) }; };

// The same function, whether its name or its argument tells the namespace.
int counted;
template <class> void count();
namespace Far {
  struct S { };
  template <const int *p> int count(S) { static int n = *p + 4; return n++; }
  template <class T, const T *p> int count(S) { static int n = *p + 6; return n++; }
}

extern "C" void test(int *o) {
  typedef K<int, char, int> A;
  const Point point = {1, 2, 3};
  int all[] = {K<int, char, int>::J<int>::g(), K<int, char>::J<int *>::g(), K<int, char, char>::L<int>::g(), K<int>::L<int>::n,
               K<int, char>::L<int>().m('a'), M<int>::J<int, char>::g(), M<int>::J<int *, char, char>::g(),
               A::f(Row<int, char, int>(), (short *)0), A::g(3, 'a', 4), A().m(function), A::D<int *>::v, A::D<int &, Row<int, char, int>>::v,
               A(1, 2, 3).n, X<P>::g(), X<Q>::g(), Y<R>::g(), Z<P>::g(), sizeof(W<int, Q>), both<P>(), taken((P<short, char> *)0),
               Types<int, char>::Values<3, 4>::sum(), Types<>::Values<>::count, Types<int>::After<char, 5>::count,
               number<&Point::z, &Point::x>(point), call<one, two, two>(), Renamed<short>::v, Spread<int>::v, Taking<Traits>::v,
               Far::count<&counted>(Far::S()) + count<&counted>(Far::S()),
               Far::count<int, &counted>(Far::S()) + count<int, &counted>(Far::S())};
  for (int i = 0; i < sizeof all / sizeof *all; ++i) o[i] = all[i];
}
