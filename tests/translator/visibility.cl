// Members are as visible as their class, and a class in another one as that, unless they say otherwise. What a program
// knows of a type at run time is as visible as the least visible class in it.
// RUN: %ir --opencl=0 --march=x86-64 --c++ --rtti %s | FileCheck %s
// CHECK-DAG: @count__6Closed = hidden global
// CHECK-DAG: define hidden i32 @size__6ClosedFv
// CHECK-DAG: define i32 @shown__6ClosedFv
// CHECK-DAG: define hidden i32 @deep__Q2_6Closed5InnerFv
// CHECK-DAG: define {{.*}}hidden i32 @get__{{.*}}Box
// CHECK-DAG: @calls__{{.*}}count__{{.*}}Box{{.*}} = weak_odr hidden global
// CHECK-DAG: define hidden i32 @size__6PushedFv
// CHECK-DAG: define i32 @size__4OpenFv
// CHECK-DAG: @__TID_PFR6Closed_4Open = weak hidden global
// CHECK-DAG: @__TID_4Open = weak global
#define HIDDEN __attribute__((visibility("hidden")))
struct HIDDEN Closed {
  static int count;
  int size();
  int shown() __attribute__((visibility("default")));
  struct Inner { int deep(); };
};
int Closed::count = 1;
int Closed::size() { return 1; }
int Closed::shown() { return 2; }
int Closed::Inner::deep() { return 3; }
template <class T> struct HIDDEN Box {
  int get() { return sizeof(T) + count(); }
  int count() { static int calls; return ++calls; }
};
#pragma GCC visibility push(hidden)
struct Pushed { int size(); };
#pragma GCC visibility pop
int Pushed::size() { return 4; }
struct Open { int size(); };
int Open::size() { return Box<int>().get(); }
namespace std { class type_info { }; }
const std::type_info *types[] = {&typeid(Open (*)(Closed &)), &typeid(Open)};
