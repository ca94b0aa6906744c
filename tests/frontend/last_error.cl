// The error that reaches the limit ends the run, also where an instance or a default argument of a template ends, or an
// expression.
// RUN: for l in 1 2 3; do %fe --opencl=0 --c++ --error_limit=$l %s >/dev/null 2>&1; echo $?; done | FileCheck %s
// CHECK: 4
// CHECK-NEXT: 4
// CHECK-NEXT: 4
template <class T> struct Own { protected: typedef T Type; };
template <class T> struct Base {};
template <class T, template <class> class Of> struct Derived : Base<typename Of<T>::Type> {};
Derived<int, Own> derived;
template <class T, class U = typename Own<T>::Type> struct Defaulted {};
Defaulted<int> defaulted;
struct Part { Part &operator=(const Part &) = delete; };
struct Whole { Part part; };
void copy(Whole &a, const Whole &b) { a = b; }
