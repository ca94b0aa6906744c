// What a trace tells of C++: which functions, conversions and templates are chosen, and why.
// RUN: %fe --opencl=0 --march=x86-64 --c++ --exceptions --no_warnings \
// RUN:   --db_ocl=-overload,-instantiations,-partial_ord,-cft,-vtbl,-lower_statement,-lower_expr,-record_virtual_function_override %s >%t 2>&1
// RUN: FileCheck %s <%t; FileCheck --check-prefix=LOWERED %s <%t
// RUN: %fe --opencl=0 --c++ --exceptions --no_warnings --db_ocl=-instantiation_scope %s 2>&1 | FileCheck --check-prefix=BODIES %s
// CHECK:      virtual function sequence for base class "Base": 1
// CHECK-NEXT: vfnum sequence for base class "Base": 1
// CHECK:      Partial specialization result is: class "Box<T *>" (declared at line {{[0-9]+}}) for class "Box<int *>"
// CHECK-NEXT: Beginning full instantiation of: class "Box<int *>" based on class "Box<T *>" (declared at line
// CHECK:      Entering select_overloaded_function with length
// CHECK:      Leaving conversion_to_class_possible: okay, by "Meter::Meter(double)"
// CHECK:      Entry to select_best_candidate_functions: Candidate functions list:
// CHECK-NEXT: "int length(Meter)"
// CHECK-NEXT:   arg 1: match level = user conversion by "Meter::Meter(double)"
// CHECK-NEXT: "int length(long)"
// CHECK-NEXT:   arg 1: match level = std conversion
// CHECK-NEXT: Return from select_best_candidate_functions:
// CHECK-NEXT: "int length(long)"
// CHECK:      partial instantiation: "int length(int **) [with T=int]" based on function template "int length(T **)"
// CHECK:      template1: function template "int length(T **)"
// CHECK-NEXT: template2: function template "int length(T *)"
// CHECK-NEXT: compare_function_template: template1 more specialized template2
// CHECK:      select_overloaded_function: selected "int length(int **)"
// CHECK:      "int length(long)" {{.*}}
// CHECK-NEXT:   arg 1: match level = user conversion (plus conversion) by "Meter::operator int() const"
// CHECK:      select_overloaded_function: selected "int length(Meter)"
// CHECK:      instantiating: "int length(int **)" based on function template "int length(T **)"
// LOWERED:      Expression before lowering:
// LOWERED-NEXT: throw: type = Left
// LOWERED:      Expression after lowering:
// LOWERED:      Statement before lowering: return kind__4BaseFv((ref-* caught))
// LOWERED-NEXT: Statement after lowering:
// LOWERED:      Defining virtual function table for "Left", as its base
// LOWERED-NEXT:   "Base"
// LOWERED-NEXT:   top + typeinfo entries:
// LOWERED-NEXT:   function entry: {{.*}}Left::kind
// BODIES:      namespace extension{{.*}} Far
// BODIES:      Pushed instantiation scope for: function "length" (declared
// BODIES-NEXT: scope stack after instantiation scope:
// BODIES-NEXT: template instantiation
// BODIES:      Pushed instantiation scope for: class "Box<int *>" (declared
struct Base { virtual int kind() { return 1; } };
struct Left : virtual Base { int kind() { return 2; } };
struct Meter {
  Meter(double d) : d(d) { }
  operator int() const { return (int)d; }
  double d;
};
template <class T> struct Box { T t; int size() { return 1; } };
template <class T> struct Box<T *> { T *t; int size() { return 2; } };
namespace Far { template <class T> int distance(T) { return 3; } }
int length(long x) { return 1; }
int length(Meter m) { return 2; }
template <class T> int length(T *p) { return 3; }
template <class T> int length(T **p) { return 4; }
Meter operator+(Meter a, Meter b) { return Meter(a.d + b.d); }
int test(int i) {
  Left l;
  Box<int *> b;
  int *p = &i;
  try {
    if (i) throw Left(l);
    return length(i) + length(2.5f) + length(&p) + b.size() + l.kind() + length(Meter(1) + Meter(2.0)) + Far::distance(p);
  } catch (Base &caught) {
    return caught.kind();
  }
}
