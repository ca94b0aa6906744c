// A class whose arguments, written out, have a million million names gets a short one all the same. And a part of a
// temporary object begins a variable that lasts.
// RUN: %fe --opencl=0 --c++ --il %s | FileCheck %s

template <class A, class B> struct P { };
template <int N> struct D { typedef P<typename D<N - 1>::t, typename D<N - 1>::t> t; };
template <> struct D<0> { typedef int t; };
struct S { int i; };
// CHECK: variable begun: int
int begun = S().i;
// CHECK: function {{.*}}__H{{[0-9a-f]+}}{{.*}}: int
int f(D<40>::t) { return 1; }
