// A constant of C++ belongs to its file, unless "extern" or a linkage stands in front. That linkage says nothing of what
// a class or namespace behind it holds.
// RUN: %fe --il --opencl=0 --c++ %s | FileCheck %s
// In C, "extern" takes the linkage that a name has, also where it gets its value.
// RUN: echo 'static int x; extern int x = 1; int *p = &x;' > %t.c; %fe --il --opencl=0 %t.c | FileCheck %s --check-prefix=C
// C: variable x: int, static, static init: 1
const int own = 1, *p = &own;
extern "C" const int shared = 2;
extern "C" { const int listed = 3, *q = &listed; }
extern "C" struct S { int f() { int inner = 4; return inner; } } object; int g() { return object.f(); }
extern "C" namespace N { int member; }
// CHECK: variable own: const int, static, static init: 1
// CHECK: variable shared: const int, unspecified, static init: 2
// CHECK: variable listed: const int, static, static init: 3
// CHECK: variable object: S, extern
// CHECK: variable member: int, unspecified, zero init
// CHECK: (<unnamed> = 4)
