// Functions behind pointers: what packs make of their parameters, structures that hold pointers to members, and types
// that differ in how their functions are called alone.
// RUN: for l in 0 3; do %run -k k -o "-Wf,--opencl=0 -x vuz++ -Wf,--c++11 -w -O$l" %s i32[14]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:7,2,10,13,5,9,1,6,98,1,7,6,24,12
template <class F> struct function;
template <class R, class... P> struct function<R(P...)> {
  enum { count = sizeof...(P) };
  R (*f)(P...);
  R operator()(P... p) const { return f(p...); }
};
struct A {
  int x;
  int twice(int, int) const { return x * 2; }
  static int next(int v) { return v + 1; }
  static int next(char v) { return v + 1; }
  typedef int (*of_int)(int);
  operator of_int() const { return &A::next; }
};
template <class C, class R, class... P> struct method {
  R (C::*m)(P...) const;
  int behind;
  R operator()(const C &c, P... p) const { return (c.*m)(p...); }
};
template <class C, class R, class... P> method<C, R, P...> make(R (C::*m)(P...) const, int behind) {
  method<C, R, P...> made = { m, behind };
  return made;
}
template <class... P> struct caller {  // a template in an instance that extern "C" code needs first
  template <class R> R call(R (*f)(P...), P... p) { return f(p...); }
};
struct place { int A::*x; int behind; };
static int add(int a, char b) { return a + b; }
static int __attribute__((stdcall)) called_otherwise(int i) { return i + 1; }
static int called_as_usual(int i) { return i + 2; }
struct callback { int (*f)(int); callback(int (*given)(int)) : f(given) {} };
static A *select(A *a) { return ++a->x, a; }             // also when the function that it is asked for is static
static int call(callback c, int (*f)(int), const callback &r) { return c.f(1) + 10 * (f(0) + (r.f(0))); }
template <class F> int result_of(F f) { static int calls; return f(++calls); }

extern "C" void k(int *out) {
  function<int(int, char)> f = { add };
  A a = { 5 };
  place p = { &A::x, 9 };
  int (*of_char)(char) = &A::next;
  const int values[] = { f(3, 4), f.count, make(&A::twice, 13)(a, 1, 2), make(&A::twice, 13).behind, a.*p.x, p.behind,
                         sizeof(place) >= sizeof p.x + sizeof(int), a(5), of_char('a'),
                         sizeof(int (A::*)()) == 2 * sizeof(void *), caller<int, char>().call(add, 5, 2),
                         result_of(called_otherwise) + result_of(called_as_usual) + 1,
                         call(&A::next, select(&a)->next, select(&a)->next) + 2 * (a.x - 6), 5 + a.x };
  for (int i = 0; i < 14; ++i) out[i] = values[i];
}
