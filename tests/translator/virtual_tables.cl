// A class's tables are defined with its first virtual function that is neither inline nor pure, for all units. One
// without such a function has its own in each, unless options say otherwise.
// RUN: %ir --opencl=0 --march=x86-64 --c++ --no_exceptions -DUNIT=1 %s >%t.1.ll && FileCheck %s --check-prefix=ONE <%t.1.ll
// RUN: %ir --opencl=0 --march=x86-64 --c++ --no_exceptions -DUNIT=2 %s >%t.2.ll && FileCheck %s --check-prefix=TWO <%t.2.ll
// RUN: llvm-link-14 %t.1.ll %t.2.ll | lli-14; test $? = 123
// RUN: %ir --opencl=0 --march=x86-64 --c++ --no_exceptions -DUNIT=1 --suppress_vtbl %s | FileCheck %s --check-prefix=NONE
// RUN: %ir --opencl=0 --march=x86-64 --c++ --no_exceptions -DUNIT=1 --force_vtbl %s | FileCheck %s --check-prefix=FORCED
// ONE-DAG: @__vtbl__5Shape = constant
// ONE-DAG: @__vtbl__6Square = external global
// ONE-DAG: @__vtbl__6Inline = internal constant
// ONE-DAG: @__vtbl__{{.*}}Hidden{{.*}} = internal constant
// TWO-DAG: @__vtbl__5Shape = external global
// TWO-DAG: @__vtbl__6Square = constant
// TWO-DAG: @__vtbl__95Other__A__6Square = constant
// NONE: @__vtbl__6Inline = external global
// FORCED: @__vtbl__6Inline = constant
// FORCED-DAG: define {{.*}} @g__6UnusedFv({{.*}} %this)
// FORCED-DAG: define {{.*}} @h__13Part__tm__2_iFv({{.*}} %this)
struct Shape { virtual int area() const; virtual ~Shape() {} };
struct Other { int o; virtual int other() { return 3; } };
struct Square : Shape, virtual Other { virtual int side() const; int area() const; int other(); };
struct Inline { virtual int f() { return 20; } };
struct Unused { int n; virtual int g() { return n; } };
template <class T> struct Part { T t; virtual T h() { return t; } };
namespace { struct Hidden : Inline { int f(); }; }

#if UNIT == 1
int Shape::area() const { return 100; }
int Hidden::f() { return 20; }
int f(Other &o) { return o.other(); }
int g(Inline *i) { return i->f(); }
const int size = sizeof(Part<int>);
extern "C" int main() {
  Square s;
  Shape shape, *p = &shape;
  Inline i;
  Hidden h;
  return p->area() + g(&i) / 2 + g(&h) / 2 - 10 * p->area() / 100 + (static_cast<Shape &>(s).area() + f(s)) / 100;
}
#else
int Square::side() const { return 1000; }
int Square::area() const { return side(); }
int Square::other() { return 300; }
int size() { Shape s; return s.area(); }
void operator delete(void *) {}
extern "C" void _main() {}                 // what "main" begins with
#endif
