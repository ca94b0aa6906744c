// Constructors and destructors exist for each memory in which objects are made, those of bases and members with them.
// RUN: %fe --c++ --il-read %s | FileCheck %s

// CHECK: type struct M {
// CHECK-DAG: function M: inline void () __global
// CHECK-DAG: function ~M: inline void () __global
struct M { int m; M() : m(3) {} ~M() { m = 4; } };
// CHECK: type struct P {
// CHECK: function P: inline void (int) __local
// CHECK: type struct Q {
// CHECK: function Q: inline void () __global
// CHECK-NEXT: initialises m:
// CHECK-NEXT: ctor: M
// CHECK: function ~Q: inline void () __global
// CHECK-NEXT: initialises m:
struct P { int x; P(int v) : x(v) {} ~P() { x = 0; } };
struct Q { M m[2]; int y; };
// CHECK: type struct A {
// CHECK: function operator=: inline A &(const A &){{$}}
// CHECK: function operator=: inline __global A &(const A &) __global
struct B { B &operator=(const B &); };
struct A { B b; };
kernel void k(global Q *q, local P *l, global A *a) {
  new (l) P(2);
  new (q) Q;
  q->~Q();
  A c;
  *a = c = c;
}
