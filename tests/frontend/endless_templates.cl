// Templates that ask for ever new instances end with an error, in little memory. The last ones have an end.
// RUN: ways=$(grep -c '^#elif' %s); for n in $(seq 1 $ways); do \
// RUN:   (case '%fe' in *qemu*|*-sanitize*) ;; *) ulimit -v 500000;; esac; %fe --opencl=0 --c++ --c++11 -w --display_error_number -DWAY=$n %s 2>&1 | \
// RUN:    grep -oE 'error #[0-9]+' | head -n 1 | sed "s/^/$n: /"; true); done | FileCheck %s
// RUN: for n in 1 22; do (! %fe --opencl=0 --c++ -w --no_wrap_diagnostics --pending_instantiations=0 -DWAY=$n %s 2>&1) | \
// RUN:   FileCheck --check-prefix=NO_LIMIT$n %s || exit; done
// NO_LIMIT1:  error: excessive
// NO_LIMIT22: Compilation terminated.
// CHECK-COUNT-23: error #459
// CHECK-NOT: error
// What else the program asks for is there.
// RUN: (! %fe --opencl=0 --c++ -w %s 2>&1) | FileCheck --check-prefix=OTHERS %s
// OTHERS: 1 error detected
#if !WAY
template <int N> struct A { enum { x = A<N + 1>::x }; };
template <class T> T same(T t) { return t; }
template <class T> struct S { T f(T t) { return same(t); } };
int f() { return A<0>::x + same(1) + S<int>().f(1); }
#elif WAY == 1
template <int N> int f() { return f<N + 1>(); }
int x = f<0>();
#elif WAY == 2
template <class T> int f(T t) { return f(&t); }
int x = f(1);
#elif WAY == 3  // two that take turns
template <int N> int g();
template <int N> int f() { return g<N + 1>(); }
template <int N> int g() { return f<N + 1>(); }
int x = f<0>();
#elif WAY == 4  // a fork: 2^N instances
template <int N, int M> int f() { return f<N + 1, M>() + f<N + 1, M + 1>(); }
int x = f<0, 0>();
#elif WAY == 5
template <int N> struct A { int f() { return A<N + 1>().f(); } };
int x = A<0>().f();
#elif WAY == 6
template <int N> struct A { virtual int f() { A<N + 1> a; return a.f(); } };
A<0> a;
#elif WAY == 7
template <int N> struct A { ~A() { A<N + 1> a; } };
A<0> a;
#elif WAY == 8
template <int N> struct A { friend int f(A) { return f(A<N + 1>()); } };
int x = f(A<0>());
#elif WAY == 9
template <int N> struct A { static int x; };
template <int N> int A<N>::x = A<N + 1>::x + 1;
int x = A<0>::x;
#elif WAY == 10
template <int N> int f() { return [] { return f<N + 1>(); }(); }
int x = f<0>();
#elif WAY == 11
template <class... T> int f(T... t) { return f(1, t...); }
int x = f();
#elif WAY == 12
template <int N> struct A { A<N + 1> a; };
A<0> a;
#elif WAY == 13
template <int N> struct A { enum { x = A<N + 1>::x }; };
int x = A<0>::x;
#elif WAY == 14
template <int N> struct A : A<N + 1> {};
A<0> a;
#elif WAY == 15
template <class T, class U> struct P {};
template <class T> int f(T t) { return f(P<T, T>()); }
int x = f(1);
#elif WAY == 16
template <class T> struct A { template <class U> int f(U) { return A<U>().f(this); } };
int x = A<int>().f(1);
#elif WAY == 17 // forks of classes, where each instance has a name of its own
template <class T, class U> struct P {};
template <class T> struct A : A<P<T, int> >, A<P<int, T> > {};
A<char> a;
#elif WAY == 18
template <class T, class U> struct P {};
template <class T> struct A { A<P<T, int> > a; A<P<int, T> > b; };
A<char> a;
#elif WAY == 19
template <class T, class U> struct P {};
template <class T> struct A { enum { x = A<P<T, int> >::x + A<P<int, T> >::x }; };
int x = A<char>::x;
#elif WAY == 20
template <class T, class U> struct P {};
template <class T> struct A;
template <class T> struct B { typedef typename A<P<T, int> >::t s; typedef typename A<P<int, T> >::t t; };
template <class T> struct A { typedef typename B<T>::t t; };
A<char>::t x;
#elif WAY == 21 // also where a call only tries it
template <class T, class U> struct P {};
template <class T> auto f(T t) -> decltype(f(P<T, int>()) + f(P<int, T>()));
int x = f(P<int, int>());
#elif WAY == 22
template <class T, class U> struct P {};
template <class T> struct A { static const int x; };
template <class T> const int A<T>::x = A<P<T, int> >::x + A<P<int, T> >::x;
int x[A<char>::x];
#elif WAY == 23 // ever more ways to the same classes
template <class T, class U> struct A { struct B { }; struct C { }; A<B, C> a; };
A<int, int> a;
#elif WAY == 24
template <int N> int f() { return f<N - 1>() + 1; }
template <> int f<0>() { return 0; }
int x = f<500>();
#endif
