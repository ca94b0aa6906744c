// Constructors fail for each part of all kinds of wholes: what was made before ends, in the right order, and memory is
// given back. So does the rest when a destructor fails. Each number stands for all that happens to one kind.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -Wf,--exceptions -Wf,--array_new_and_delete -x vuz++ -O$l" \
// RUN:   %s i32[10]:0 i32[10]:0 | FileCheck %s || exit 1; done
// CHECK: i32[]:1727259322,302481851,979236011,1491589966,1499118292,1727259322,29604483,1537580590,1427009090,1245448562
// CHECK-NEXT: i32[]:820040486,2046696533,-1837004399,672170714,-699672248,820040486,620917994,0,0,861989126
typedef __typeof__(sizeof(int)) size;
static char pool[4096] __attribute__((aligned(16)));
static size used;
static int log[4096], *out = log, made, limit = 1000, last = 1000;
static void *take(size n) { void *p = pool + used; used += (n + 15) & ~(size)15; *out++ = 1; return p; }
void *operator new(size n) { return take(n); }
void *operator new[](size n) { return take(n); }
void operator delete(void *) throw() { *out++ = 9; }
void operator delete[](void *) throw() { *out++ = 99; }
struct T {
  int id;
  T() : id(++made) { if (made == limit) throw made; *out++ = id; }
  T(const T &o) : id(o.id + 100) { if (++made == limit) throw -made; *out++ = id; }
  ~T() { *out++ = -id; if (id == last) throw id; }
};
struct M { T a, b[2]; T c; M() {} M(int) : b() { throw 'x'; } };
struct D : M { T d; D() : M() {} D(const T &t) : d(t) {} };
struct V : virtual T { T v; virtual ~V() {} };
struct W : virtual T { T w; };
struct X : V, W { T x; X() {} };
static int run(int which) {
  try {
    switch (which) {
      case 0: { M m; break; }
      case 1: { D d; break; }
      case 2: { delete new D; break; }
      case 3: { T t[3]; break; }
      case 4: { delete[] new T[3]; break; }
      case 5: { X x; break; }
      case 6: { D d = T(); break; }
      case 7: { T a = T(), b(a); throw b; }
      case 8: { M m(1); break; }
      case 9: { delete new X; break; }
    }
  } catch (int i) { return i; } catch (char c) { return c; } catch (T &t) { return 5000 + t.id; }
  return 0;
}
static void add(int which, int &result) {
  out = log;
  made = used = 0;
  unsigned sum = run(which);
  for (int *p = log; p < out; ++p) sum = sum * 31 + *p;
  result = result * 37u + sum;
}
extern "C" void test(int *made, int *ended) {
  for (int which = 0; which < 10; ++which) {
    for (limit = 1; limit < 8; ++limit) add(which, made[which]);
    for (last = 1; last < 8 && which != 7 && which != 8; ++last) add(which, ended[which]);   // those throw anyway
    last = 1000;
  }
}
