// Sources share headers: what C++ lets each of them define is there once when they are linked. What has no name that
// others know stays with each.
// RUN: %ir --opencl=0 --c++ --no_inlining %s | FileCheck %s
// CHECK-DAG: @{{n.*A.*}} = weak_odr global i32 3
// CHECK-DAG: @size = internal global i32 4
// CHECK-DAG: @shared = global i32 5
// CHECK-DAG: define linkonce_odr i32 @get
// CHECK-DAG: define linkonce_odr i32 @twice
// CHECK-DAG: define i32 @{{count.*S}}
// CHECK-DAG: define internal i32 @{{.*}}hidden
// CHECK-DAG: define i32 @callback()
// CHECK-DAG: @number = global i32 7
// CHECK-DAG: define internal i32 @{{local.*L}}
// CHECK-DAG: define internal i32 @{{first.*}}
// CHECK-DAG: define linkonce_odr i32 @second__6Second
template <class T> struct A { static int n; int get() { return n; } };
template <class T> int A<T>::n = 3;
const int size = 4;
extern const int shared = 5;
template <class T> T twice(T t) { return t + t; }
struct S { static int count(); };
int S::count() { return 1; }
namespace { int hidden() { return 2; } extern "C" { int callback() { return 6; } int number = 7; } }
struct { int first() { return 3; } } unnamed;
typedef struct { int second() { return 4; } } Second;
int use(Second s) {
  struct L { int local() { return 5; } } l;
  const int *p = &size;
  return A<int>().get() + *p + shared + twice(3) + S::count() + hidden() + unnamed.first() + s.second() + l.local();
}
