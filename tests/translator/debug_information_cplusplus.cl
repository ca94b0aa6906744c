// Debuggers know functions and classes of C++ by the names that the source has.
// RUN: %ir -g --opencl=0 --c++ %s | FileCheck %s
// CHECK-DAG: !DISubprogram(name: "f", linkageName: "f__Q2_1N1ACFi"
// CHECK-DAG: tag: DW_TAG_structure_type, name: "A"
// CHECK-DAG: !DILocalVariable(name: "this", arg: 1
// CHECK-DAG: !DILocalVariable(name: "sum"
namespace N { struct A { int a; int f(int k) const { int sum = a + k; return sum; } }; }
int g(const N::A &r) { return r.f(1); }
