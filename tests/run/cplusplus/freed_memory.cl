// Which operator delete gives memory back, and what it is told: when a constructor fails, the one that belongs to the
// operator new; for "delete" by a pointer to a base, that of the object's own class. Arrays end as such objects, too,
// in all their dimensions, also when they have no bytes.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -Wf,--exceptions -Wf,--array_new_and_delete -x vuz++ -O$l" \
// RUN:   %s i32[32]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:1,1,1025,1,2006,1,3006,9,41,1,51,3,61,62,62,7,71,7,72,1,7,72,7,1,81,2,90,90,2,12,2,0
typedef __typeof__(sizeof(int)) size;
static int *out;
static char pool[4096] __attribute__((aligned(16)));
static size used;
static void *take(size n) { void *p = pool + used; used += (n + 15) & ~(size)15; return p; }
static int is_array(size n, size elements) { return n >= elements && n <= elements + 16; }
struct Early { virtual ~Early() { } };   // asks for an operator delete that isn't declared yet
struct Arena { int id; };
struct Big { int a[5]; };
void *operator new(size n) { return take(n); }
void *operator new[](size n) { return take(n); }
void *operator new(size n, Arena &a, long x) { return take(n); }
void *operator new(size n, Big b) { return take(n); }
template <class T> void *operator new[](size n, T t, int) { return take(n); }
__attribute__((weak)) void operator delete(void *) throw() { *out++ = 1; }   // the library has a weak one, too
void operator delete[](void *) throw() { *out++ = 2; }
void operator delete(void *p, Arena &a, const long x) { *out++ = 1000 + a.id + x; }
void operator delete(void *p, const Big b) { *out++ = 2000 + b.a[4]; }
template <class T> void operator delete[](void *p, T t, int i) { *out++ = 3000 + t.id + i; }
struct F { F(int i) { if (i) throw i; } F() { throw 9; } int x[3]; };
struct Sized {
  int x[7];
  Sized(int i) { if (i) throw i; }
  Sized() { throw 3; }
  void *operator new(size n) { return take(n); }
  void *operator new[](size n) { return take(n); }
  void operator delete(void *, size n) { *out++ = 40 + (n == sizeof(Sized)); }
  void operator delete[](void *, size n) { *out++ = 50 + is_array(n, 3 * sizeof(Sized)); }
};
struct V { int v; virtual ~V() {} void operator delete(void *, size n); };
struct W : V { int w[10]; };
struct X : W { int x[10]; ~X() { *out++ = 7; } void operator delete(void *p, size n); };
struct Y { virtual ~Y() {} int y; };
struct Z : Y, X { };
void V::operator delete(void *, size n) { *out++ = 60 + (n == sizeof(V)) + 2 * (n == sizeof(W)); }
void X::operator delete(void *, size n) { *out++ = 70 + (n == sizeof(X)) + 2 * (n == sizeof(Z)); }
struct Last : V { ~Last() { *out++ = 90; } };
static int living;
struct Counted { int bytes[0]; Counted() { ++living; } ~Counted() { --living; } };
struct Plain { int i; void operator delete[](void *, size n) { *out++ = 80 + is_array(n, 4 * sizeof(Plain)); } };
extern "C" void test(int *results) {
  out = results;
  Arena a = {5};
  Big b = {{1, 2, 3, 4, 6}};
  try { new F(1); } catch (int i) { *out++ = i; }
  try { new (a, 20) F(1); } catch (int i) { *out++ = i; }
  try { new (b) F(1); } catch (int i) { *out++ = i; }
  try { new (a, 1) F[3]; } catch (int i) { *out++ = i; }
  try { new Sized(1); } catch (int i) { *out++ = i; }
  try { new Sized[3]; } catch (int i) { *out++ = i; }
  delete new V;
  delete new W;
  delete (V *)new W;
  V *x = new X;
  delete x;
  x = new Z;
  delete x;
  Y *y = new Y;
  delete y;
  y = new Z;
  delete y;
  x = new X;
  ::delete x;
  delete[] new Plain[4];
  delete[] new V[2];
  delete[] (V *)new Last[2];
  Counted (*c)[2][3] = new Counted[2][2][3];
  *out++ = living;
  delete[] c;
  *out++ = living;
}
