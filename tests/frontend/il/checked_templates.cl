// What reading a template for its errors alone leaves behind is a whole program: instances that were made meanwhile may
// have the template's own types as arguments.
// RUN: %fe --opencl=0 --c++ --no_warnings --il-read %s | FileCheck %s
// RUN: %fe --opencl=0 --c++ --no_warnings --no_defer_parse_function_templates --il-read %s | FileCheck %s

template <class T> struct R { T t; };
template <class T> struct V { typedef int I; enum E { e }; typedef R<I> X; X x; R<E> y; R<I *> z; };
template <class T> int f(T t) {
  typedef char C;
  struct L { int l; };
  enum M { m };
  R<C> r; R<L> s; R<M> n; R<C *> p;
  return r.t + s.t.l + t + n.t;
}
// CHECK: variable v: V<char>
V<char> v;
int i = f(1);
