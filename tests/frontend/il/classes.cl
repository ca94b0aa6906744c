// Classes, their bases and members, and namespaces.
// RUN: %fe --opencl=0 --c++ --il-read %s | FileCheck %s

// CHECK: type struct B {
// CHECK-NEXT: field "b", type = array [2] of char, offset = 0
struct B { char b[2]; };
// CHECK: function h: int ()
// CHECK: variable r: char (&)[2], auto, dynamic init:
// CHECK-NEXT: variable: "r", (char (&)[2])reference to N::s
// CHECK: return (N::S::f(N::s) + ((int)(array-decay (ref-* r))[1]))
// CHECK: return (N::s .* (&N::S::g))
// CHECK: namespace N
// CHECK-NEXT: type struct S {
// CHECK-NEXT: {{\[\[}} public base class B (offset = 0) ]]
// CHECK-NEXT: field "g", type = int, offset = 4
// CHECK-NEXT: } : size = 8, alignment = 4
// CHECK-NEXT: function f: inline int ()
// CHECK-NEXT: block
// CHECK-NEXT: return this->N::S::g
// CHECK-NEXT: variable s: N::S
namespace N { struct S : B { int f() { return g; } int g; } s; }
int h() { char (&r)[2] = N::s.b; return N::s.f() + r[1]; }
int i() { return N::s.*&N::S::g; }
