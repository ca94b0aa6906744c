// Plain C++ as SPIR: the program begins at `main`, objects with members that change aren't constant, and functions that
// are called by pointers have SPIR's way to be called, too.
// RUN: %ir --opencl=0 --c++ --emit=spir %s | FileCheck %s
// CHECK-DAG: @{{.*}}fixed{{.*}} = internal constant
// CHECK-DAG: @{{.*}}counted{{.*}} = internal global
// CHECK-DAG: define {{.*}} @_Z6chosenii(
// CHECK-DAG: define {{.*}} @_Zmi(
// CHECK-DAG: define {{.*}} @main(
struct Fixed { int x[2]; };
extern "C" int operator-(Fixed f, int n) { return f.x[n]; }
struct Counted { Fixed fixed; struct { mutable int uses; } part[2]; };
int chosen(int i, int n) {
  static const Fixed fixed = {{1, 2}};
  static const Counted counted = {{{1, 2}}, {{3}, {4}}};
  return fixed.x[i] + counted.part[n].uses++;
}
// CHECK: call spir_func i32 %{{.*}}(i32 0, i32 1)
int main() { int (*function)(int, int) = chosen; return function(0, 1); }
