// What large libraries of templates do.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0" %s i32[41]:0 | FileCheck %s
// CHECK: i32[]:2,5,1,9,141,52,376,181,514231,4,4,4,2,9,1,9,9,1,1,1,11,1,3,5,15,56,1,1,4,2,14,44,6,7,7,110,89,106,71,512,77

// Templates beside those that "using" brought; a class's own hide them.
template <class T, class V> int put(T *, long, const V &) { return 1; }
namespace boost {
  using ::put;
  template <class T> struct M { T t; };
  template <class T> struct O { T t; };
  template <class K> struct F { friend int put(const F &, K, int) { return 9; } };
  template <class K> int put(const M<K> &, long, int) { return 2; }
  template <class K> int put(const O<K> &, long, int) { return 5; }
}
struct B {
  template <class T> int f(T) { return 1; }
  int g(int) { return 2; }
  template <class T> int h(T *) { return 3; }
};
struct D : B {
  using B::f; using B::g; using B::h;
  template <class T> int f(T *) { return 4; }
  template <class T> int g(T *) { return 5; }
  template <class T> int h(T) { return 6; }
  template <class T> int h(T *) { return 7; }
};
template <class T> struct TD : B { using B::f; template <class U> int f(U *) { return 8; } };
template <class T> int one(T) { return 1; }
int one(char *) { return 2; }
namespace N { using ::one; template <class T> int one(T *) { return 3; } int one(const char *) { return 4; } }
namespace N { template <class T> int one(T **) { return 5; } }

// An object that is called: its operator() is better than the function that it converts to.
struct Priv { char c[2]; };
struct Call {
  template <int I> int operator()(char (*)[I], B) const;
  typedef Priv (*function)(...);
  operator function() const;
};
struct Own { int operator()(int) const; typedef char (*function)(int); operator function() const; };

// What is called with anything, unless the base has something better.
struct Any { Any(...); };
struct Nine { char c[9]; };
struct Allocator { int *allocate(unsigned long, const void * = 0); };
template <class F> struct Wrap : F { using F::allocate; Nine allocate(Any, Any) const; };

// p->~B(), where B is a base.
int ended;
struct E { ~E() { ended += 1; } };
struct G : E { ~G() { ended += 10; } };
template <class T, class P> void end(P *p) { p->~T(); }

// Constructors under the name that instances have.
template <class T> struct A {
  int x;
  A<T>() : x(1) { }
  A<T>(int y) : x(y) { }
  template <class U> A<T>(U *, int y) : x(y + 1) { }
  A<T>(const A<T> &o) : x(o.x + 10) { }
};
template <class T> struct C { int x; C<T>(); template <class U> C<T>(U *); };
template <class T> C<T>::C() : x(5) { }
template <class T> template <class U> C<T>::C(U *) : x(6) { }

// (int(x::v) + 1) in a class template, and conversions to a pointer to a member of a private class.
struct L { enum { is_signed = 1, digits = 5 }; };
template <class x> struct Digits {
  enum { v = (int(x::is_signed) && (!int(x::digits) || (int(x::digits) + 1 >= 3))) };
  static const bool w = (int(x::is_signed) && (int(x::digits) + 1 >= 3));
};
template <class T> class Pointer {
  struct helper { int x; };
  typedef int helper::*safe;
  T *p;
public:
  Pointer(T *q) : p(q) { }
  operator safe() const { return p ? &helper::x : 0; }
};

// Templates of a class that depends on parameters, as arguments; parameters whose type begins with "::".
template <class T> struct Of { template <class U> struct pred { enum { v = sizeof(T) * 10 + sizeof(U) }; }; };
template <class O, template <class> class P> struct Find { enum { v = P<O>::v }; };
template <class O, class T> struct FindOf : Find<O, Of<T>::template pred> { };
template <class T, template <class> class P = Of<T>::template pred> struct ByDefault { enum { v = P<T>::v }; };
namespace N { template <int B> struct Unsigned { typedef unsigned fast; }; struct S { typedef int T; }; }
template <int B, typename ::N::Unsigned<B>::fast P, typename ::N::Unsigned<B>::fast Q = 3u> struct Sum { enum { v = B + P + Q }; };
template <typename ::N::S::T P> struct Value { enum { v = P }; };
template <int B, typename ::N::Unsigned<B>::fast P> int add() { return B + P; }

// What stands in brackets behind a cast's type is a cast, too.
enum { word = 6 };
template <int flags> struct Flags { enum { has = flags, both = (bool(int(has) & word)), one = has > 0 && (bool(int(has)*word)) }; };
// Conversions of a template that differ in what T stands for alone.
template <class T> struct Row { T *p; operator T *() { return p; } operator const T *() const { return p + 1; } };
// Operators of a base that nobody knows yet.
template <class D> struct Turning { int operator*(int i) const { return i * 3; } int operator+(int) const { return 0; } };
template <class T> struct Turned : Turning<Turned<T> > {
  typedef Turning<Turned> Base;
  using Base::operator*;
  using Base::operator+;
  int operator*(const char *) const { return 100; }
  template <class U> int operator+(U) const { return 0; }
};
// Only one of the functions fix<5> needs no argument that is deduced.
template <int n> int fix() { return n; }
template <int n, class T> int fix(T) { return -n; }
template <class F> int lane(int i, const F &f) { return i + f(); }
// A class knows its base by name, though the class around it keeps the template to itself.
template <class V> class Table {
  template <class A> class Part { public: typedef A type; };
 public:
  class Info : public Part<V> { public: typename Part<V>::type value; };
};
// Outside of its class a member names in full what the declaration inside calls by its name alone.
template <class T> struct Space {
  typedef T Value;
  enum { size = 5 };
  struct Part { template <class U> struct Of { typedef int type; }; template <class U> typename Of<U>::type f(U); };
  template <class U> struct Of { typedef U type; };
  template <class U> typename Of<U>::type f(U);
  template <class U> typename U::template Pair<Value, size>::type g(U);
};
template <class S> template <class U> typename Space<S>::template Of<U>::type Space<S>::f(U u) { return u * 2; }
template <class S> template <class U> typename Space<S>::Part::template Of<U>::type Space<S>::Part::f(U u) { return int(u); }
template <class S> template <class U>
typename U::template Pair<typename Space<S>::Value, Space<S>::size>::type Space<S>::g(U) { return 77; }
struct Pairs { template <class T, int n> struct Pair { typedef T type; }; };
// A class's own template hides one that "using" brings if it takes the same, whatever it gives.
template <class D> struct Assigned { template <class T> D *set(const T *) { return 0; } };
struct Assigning : Assigned<Assigning> {
  using Assigned<Assigning>::set;
  template <class T> int set(const T *) { return sizeof(T); }
};

extern "C" void test(int *o) {
  int n = 0;
  boost::M<int> m; boost::O<int> q; boost::F<long> f;
  o[n++] = put(m, 1, 2); o[n++] = boost::put(q, 1, 2); o[n++] = boost::put(o, 1, 3); o[n++] = put(f, 1, 2);
  D d; B b; TD<int> t; char c;
  o[n++] = d.f(1) + 10 * d.f(o) + 100 * b.f(o);
  o[n++] = d.g(1) + 10 * d.g(o);
  o[n++] = d.h(1) + 10 * d.h(o) + 100 * b.h(o);
  o[n++] = t.f(1) + 10 * t.f(o) + 100 * b.f(o);
  o[n++] = N::one(1) + 10 * N::one(o) + 100 * N::one(&c) + 1000 * N::one("") + 10000 * ::one(o) + 100000 * N::one(&o);
  Call call; Own own; char two[2];
  o[n++] = sizeof(call(&two, b)); o[n++] = sizeof(own(3)); o[n++] = sizeof(call(&two, d)); o[n++] = sizeof(call(3, 4));
  Wrap<Allocator> w; const Wrap<Allocator> *cw = 0; const void *nothing = 0;
  o[n++] = sizeof(w.allocate(o, 3)); o[n++] = sizeof(w.allocate(1ul, nothing)) == sizeof(int *);
  o[n++] = sizeof(cw->allocate(1ul, nothing)); o[n++] = sizeof(w.allocate(b, 1));
  G g[4];
  ended = 0; g[0].~E(); o[n++] = ended;
  ended = 0; (&g[1])->~E(); o[n++] = ended;
  ended = 0; end<E>(&g[2]); o[n++] = ended;
  ended = 0; end<G>(&g[3]); o[n++] = ended;
  A<int> a0, a1(3), a2(o, 4), a3 = a2; C<int> c0, c1(o);
  o[n++] = a0.x; o[n++] = a1.x; o[n++] = a2.x; o[n++] = a3.x; o[n++] = c0.x * 10 + c1.x;
  o[n++] = Digits<L>::v; o[n++] = Digits<L>::w;
  o[n++] = Pointer<int>(o) ? 4 : 3; o[n++] = Pointer<int>(0) ? 1 : 2;
  o[n++] = FindOf<int, char>::v; o[n++] = ByDefault<int>::v;
  o[n++] = Sum<1, 2>::v; o[n++] = Value<7>::v; o[n++] = add<3, 4>();
  int cells[] = {8, 9}; Row<int> row = {cells}; const Row<int> &fixed_row = row; Turned<char> turned; Table<char>::Info info;
  o[n++] = Flags<4>::both * 10 + Flags<1>::both + Flags<1>::one * 100; o[n++] = *row * 10 + *fixed_row;
  o[n++] = turned * 2 + turned * ""; o[n++] = lane(2, fix<5>) * 10 + sizeof info.value;
  Space<char> space; Space<char>::Part part; Assigning assigning;
  o[n++] = int(space.f(2.5) * 100) + part.f(8.5) + assigning.set(o); o[n++] = space.g(Pairs());
}
