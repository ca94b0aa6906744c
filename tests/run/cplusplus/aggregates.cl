// What stands in braces is computed and stored one by one, so each value may come from those in front of it.
// In static ones, constants are there before.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -Wf,--exceptions -x vuz++ -O$l" %s i32[31]:0; done | \
// RUN:   FileCheck %s
// CHECK-COUNT-2: i32[]:103,3,1,12,24,3,300,4,5,6,106,5,6,7,12,8,9,10,9,11,12,0,15,104,4,16,15,15,204,206,203
// RUN: %run -k ranges -o "-w -Wf,--opencl=0 -x vuz++" %s i32[12]:0 | FileCheck %s --check-prefix RANGES
// RANGES: i32[]:1,1,9,1,2,9,3,4,9,5,0,0
extern "C" void _main();
static int *out, count;
int next() { return ++count; }
struct R { int v; R(int i) : v(i) { *out++ = 100 + i; } R(const R &r) : v(r.v + 1000) {} ~R() { *out++ = 200 + v; } };
R make(int i) { return R(i); }
struct H { R r; int i; };
struct I { int a, b, c; };
struct J { int a; R r; int b; int &c; int d : 5; I i; int e[3]; };
int peek(), two();
static I s = {next(), next() + s.a * 10, s.b * two()};
static I t = {next(), peek(), 2};
int two() { return t.c; }
int peek() { return t.a * 100 + t.b; }
I whole() { I i = {next(), i.a + 1, i.b + 1}; return i; }
H with_object() { H h = {make(4), h.r.v}; return h; }
extern "C" void test(int *results) {
  out = results;
  _main();
  H h = {make(3), h.r.v};
  *out++ = h.i;
  *out++ = s.a; *out++ = s.b; *out++ = s.c; *out++ = t.a; *out++ = t.b;
  I i = {next(), i.a + 1, i.b + 1};
  *out++ = i.a; *out++ = i.b; *out++ = i.c;
  J j = {next(), R(next()), next(), j.e[1], next(), {next(), next(), j.i.a}, {next(), next()}};
  *out++ = j.a; *out++ = j.r.v; *out++ = j.b; *out++ = j.c; *out++ = j.d;
  *out++ = j.i.a; *out++ = j.i.b; *out++ = j.i.c;
  *out++ = j.e[0]; *out++ = j.e[1]; *out++ = j.e[2];
  *out++ = whole().c;
  H l = with_object();
  *out++ = l.i;
  int a[4] = {next(), a[0] + 1, a[1] + 1, next()};
  *out++ = a[2]; *out++ = a[0] + 1; *out++ = a[3];
}

// A range that a later element parts: one value for all, or objects of their own.
static int values;
struct Own { int v; Own(int i) : v(i) {} ~Own() {} };
static int parted[4] = {[0 ... 3] = ++values, [2] = 9};
extern "C" void ranges(int *out) {
  _main();
  for (int i = 0; i < 4; ++i) *out++ = parted[i];
  int all[3] = {[0 ... 2] = ++values, [1] = 9};
  *out++ = all[2], *out++ = all[1];
  Own own[4] = {[0 ... 3] = Own(++values), [2] = Own(9)};
  for (int i = 0; i < 4; ++i) *out++ = own[i].v;
}

// A loop makes the objects that braces leave out. None is copied before.
// RUN: %ir -w --opencl=0 --c++ --march=%host %s | FileCheck %s --check-prefix REST
// REST-LABEL: define {{.*}}@rest
// REST-NOT: memcpy{{.*}} 4, i1
// REST: ret i32
struct Part { int v; Part(int i = 3) : v(i) {} };
extern "C" int rest(int i) {
  Part parts[100] = {Part(2)};
  return parts[i].v;
}
