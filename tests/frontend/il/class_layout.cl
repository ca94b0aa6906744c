// A class with all that belongs to it, as traces show it, and the symbols that look-up finds.
// RUN: %fe --opencl=0 --c++ --db_ocl=-dump_layout %s 2>&1 | FileCheck %s
// RUN: %fe --opencl=0 --c++ --db_ocl=4 %s 2>&1 | FileCheck --check-prefix=FOUND %s
struct A { int a; virtual int f(); static int n; };
class B : virtual public A { protected: mutable int b : 3; public: int f() = 0; int g() const { return a; } };
struct C : B { using B::g; short c; };
void over(int);
void over(char);
void h() { over(1); }
// CHECK: Computing layout for class B
// CHECK-NEXT: class B (abstract) {
// CHECK-NEXT: protected field "b", mutable, type = int, offset = 0+0, size = 3 bits
// CHECK-NEXT: {{\[\[}} virtual public base class A (pointer offset = 8) ]]
// CHECK-NEXT: byte offset for virtual function table ptr = 4
// CHECK-NEXT: collected virtual base classes:
// CHECK-NEXT:   A, at offset 12, virtual
// CHECK-NEXT: member functions (highest virtual func number = 1):
// CHECK-NEXT:   public pure virtual (1) member function "f" (C++ linkage), sc_unspecified, type = function(this: B) returning int
// CHECK: } : size = 20, alignment = 4; w/o virtuals: size = 12, alignment = 4
// CHECK: struct C (abstract) {
// CHECK-NEXT: {{\[\[}} public base class B (offset = 0) ]]
// CHECK: using decls:
// CHECK-NEXT: public "g" = routine g
// FOUND: found: <overloaded function> "over"
// FOUND: func symbols = "over" type = void (int), "over" type = void (char)
