// What C++ once took: types of classes without their class, private ones, functions without const for constant objects.
// RUN: cd $(dirname %s); for old in 2.1 3.0; do %fe --opencl=0 --c++ --cfront_$old old_programs.cl 2>&1 || true; done | \
// RUN:   FileCheck %s
// RUN: cd $(dirname %s); ! %fe --opencl=0 --c++ old_programs.cl >%t 2>&1; FileCheck --check-prefix=TODAY %s <%t
// RUN: cd $(dirname %s); for w in set clear; do %fe --opencl=0 --c++ -DUNION --${w}_flag=allow_anon_types_in_anon_unions \
// RUN:   old_programs.cl 2>&1; done | FileCheck --check-prefix=UNION %s
#ifdef UNION
struct S {
  union { struct { int a; } s; int i; };
};
// UNION:     line 9: warning: types cannot be declared in anonymous
// UNION-NOT: warning
#else
struct A {
  struct B { int b; };
  typedef int T;
  int changes();
private:
  struct P { int p; };
};
B b;
T t;
A::P p;
int local() { struct L { struct M { int m; }; }; M m = {1}; return m.m; }
int call(const A &a) { return a.changes(); }
// CHECK: line 21: warning: using nested class "A::B"
// CHECK: line 22: warning: using nested type "A::T"
// CHECK: line 23: warning: class "A::P" (declared at line 19) is an
// CHECK-NEXT: inaccessible type (allowed for cfront compatibility)
// CHECK: line 24: warning: using nested class "L::M"
// CHECK: line 25: warning: non-const function called
// CHECK: line 25: error: the object has type
// TODAY: line 21: error: identifier "B" is undefined
// TODAY: line 23: error: class "A::P"
// TODAY: line 25: error: the object has type
#endif
