// Plain C++: virtual functions and bases, pointers to members, arrays by new, objects that last as long as the program.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -x vuz++ -O$l" %s i32[18]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:106,20,307,40,413,106,433,151,1101,18,81,89,12,6,123,9,15,414
typedef __typeof__(sizeof 0) size_t;
namespace std { class type_info { public: bool operator==(const type_info &) const; const char *name() const; }; }
static char heap[4096]; static size_t used;
void *operator new(size_t n) { void *p = heap + used; used += (n + 15) & ~15ul; return p; }
void *operator new[](size_t n) { void *p = heap + used; used += (n + 15) & ~15ul; return p; }
static int freed;
void operator delete(void *p) { freed += 1; }
void operator delete[](void *p) { freed += 10; }

struct N { int n; N() : n(3) {} };
struct A { int a; A() : a(1) {} virtual ~A() { freed += 100; } virtual int f() { return 10 + a; } virtual int g() { return 20; } };
struct B { int b; B() : b(2) {} virtual int h() { return 30 + b; } virtual int g() { return 40; } };
struct C : N, A, B { int c; C() : c(5) {} int f() { return 100 + c + a; } int h() { return 300 + b + c; } ~C() { freed += 1000; } virtual int k() { return f() + h(); } };
struct V { int v; V() : v(7) {} virtual int w() { return v; } };
struct L : virtual V { int l; L() : l(1) {} int w() { return v * 10 + l; } };
struct R : virtual V { int r; R() : r(2) {} };
struct D : L, R { int d; D() : d(3) { v += 1; } int sum() { return v + l + r + d; } };
struct E : D { int e; E() : e(4) {} };
static int order;
struct S { int s; S(int x) : s(x) { order = order * 10 + x; } ~S() { order = order * 10 + s + 5; } };
S first(1), second(2);
C whole; C &part = whole; int asked = 1 + part.k();
int local() { static S t(3); return t.s; }
struct M { int m; M() : m(9) {} ~M() { order += 1; } };

extern "C" void _main(void);
extern "C" void test(int *out) { _main();
  A *a = new C; B *b = (C *)a;
  out[0] = a->f(); out[1] = a->g(); out[2] = b->h(); out[3] = b->g(); out[4] = ((C *)a)->k();
  int (A::*pf)() = &A::f; int (C::*pc)() = &C::k; int (C::*pn)() = (int (C::*)())&A::g;
  int C::*pm = &C::c; int C::*pa = (int C::*)&A::a;
  C &c = *(C *)a;
  out[5] = (a->*pf)(); out[6] = (c.*pc)() + (c.*pn)(); out[7] = c.*pm * 10 + c.*pa + (pf != 0) * 100 + (pm == pa) * 1000;
  delete a; out[8] = freed;
  E e; V *v = &e; R *r = &e; out[9] = e.sum() + e.e; out[10] = v->w(); out[11] = r->v + r->w();
  out[12] = order; out[13] = local() + local(); out[14] = order;
  order = 0; freed = 0; M *m = new M[5]; out[15] = m[4].m; delete[] m; out[16] = order + freed;
  out[17] = asked;
}

// A result may lie elsewhere in the object than the overridden function's.
// RUN: %run -k results -o "-w -Wf,--opencl=0 -x vuz++" %s i32[9]:0 | FileCheck %s --check-prefix=RESULTS
// RESULTS: i32[]:5,1,5,6,7,1,8,8,8
struct F { virtual F *me(int k) { return this; } virtual F &ref() { return *this; } int f; };
struct G : B, F { G *me(int k) { return k ? this : 0; } G &ref() { return *this; } int g; };
struct H : virtual F { H *me(int k) { return k ? this : 0; } int h; };
extern "C" void results(int *out) {
  G g; F *f = &g; g.f = 5; g.g = 6;
  out[0] = f->me(1)->f; out[1] = f->me(0) == 0; out[2] = f->ref().f; out[3] = g.me(1)->g;
  H h; f = &h; h.f = 7; h.h = 8;
  out[4] = f->me(1)->f; out[5] = f->me(0) == 0; out[6] = h.me(1)->h;
  struct I : H { int i; } i; i.h = 8; out[7] = i.me(1)->h; H *p = &i; out[8] = p->me(1)->h;
}

// While a base is made or ends, the object is of the base's class, for its virtual bases, too.
// RUN: %run -k parts -o "-w -Wf,--opencl=0 -x vuz++" %s i32[3]:0 | FileCheck %s --check-prefix=BASES
// BASES: i32[]:1357,8642,16
struct T { T() { f(1); } virtual ~T() { f(2); } virtual void f(int n) { order = order * 10 + n; } };
struct U : virtual T { int u; U() { ((T *)this)->f(1); } ~U() { ((T *)this)->f(2); } void f(int n) { order = order * 10 + n + 2; } };
struct W : U { int w; W() { ((T *)this)->f(1); } ~W() { ((T *)this)->f(2); } void f(int n) { order = order * 10 + n + 4; } };
struct X : W { int x[5]; X() { ((T *)this)->f(1); } ~X() { ((T *)this)->f(2); } void f(int n) { order = order * 10 + n + 6; } };
struct OwnV : V { int w() { return v + 9; } }; struct TwoVs : R, OwnV { };      // one of them virtual
extern "C" void parts(int *out) {
  { X x; out[0] = order; order = 0; } out[1] = order;
  TwoVs two; OwnV *own = &two; out[2] = own->w();
}

// A function that "using" brings from a base gets the object of that base, also beside others of its name.
// RUN: %run -k brought -o "-w -Wf,--opencl=0 -x vuz++" %s i32[5]:0 | FileCheck %s --check-prefix=USING
// USING: i32[]:13,14,15,30,14
struct Y { int y; };
struct Z {
  int z; int f(int x) { return z + x; } int operator()(int x) { return z * x; }
  template <class T> int t(T x) { return z + 5 * x; }
};
struct Q : Y, Z { using Z::f; using Z::t; using Z::operator(); int f(char *) { return y; } int t(); int operator()(char *); };
extern "C" void brought(int *out) {
  struct I : B, Q { int g() { return f(4); } } i; i.y = 1; i.z = 10; Q *q = &i;
  out[0] = q->f(3); out[1] = i.f(4); out[2] = q->t(1); out[3] = (*q)(3); out[4] = i.g();
}

// Virtual bases begin from left to right, each behind its own, also where a class has them only through another one. And
// the alignment that a class asks for is that of its objects inside others, too.
// RUN: for l in 0 3; do %run -k virtuals -o "-w -Wf,--opencl=0 -x vuz++ -O$l" %s i32[5]:0; done | FileCheck %s --check-prefix=VIRTUAL
// VIRTUAL-COUNT-2: i32[]:12345,123456,32,8,7
struct Step { Step(int *o, int n) { *o = *o * 10 + n; } };
struct One : Step { int n; One(int *o) : Step(o, 1) {} };
struct Two : Step { int n; Two(int *o) : Step(o, 2) {} };
struct Three : virtual One, virtual Two, Step { Three(int *o) : One(o), Two(o), Step(o, 3) {} };
struct Four : virtual Three, virtual Two { Four(int *o) : One(o), Two(o), Three(o) { Step(o, 4); } };
struct Five : Four { Five(int *o) : One(o), Two(o), Three(o), Four(o) { Step(o, 5); } };
struct Six : Five { Six(int *o) : One(o), Two(o), Three(o), Five(o) { Step(o, 6); } };
struct __attribute__((aligned(32))) Aligned : virtual N { int a[8]; Aligned() { a[7] = 32; } };
struct Around : Aligned { char c; };
extern "C" void copy(Around *to, const Around *from) { *to = *from; }
struct Root { int root; }; struct Left : virtual Root { int left; }; struct Middle : virtual Left, virtual Root { int m; };
struct Lower : Middle { }; struct Bottom : virtual Lower { int b; }; struct Part : Bottom, virtual Root { int part; };
struct Whole : Part { int more[7], whole; };                // Lower lies elsewhere in it than in a Part
extern "C" void virtuals(int *out) {
  Five five(out); Six six(out + 1); Around all[3];
  copy(&all[1], &all[0]);
  out[2] = ((char *)&all[1] - (char *)&all[0]) % 32 ? 0 : all[1].a[7];
  Whole whole; Part part; whole.whole = 7; part.root = 8;
  (Part &)whole = part; out[3] = whole.root; out[4] = whole.whole;
}

// A returned object's members are values, those of its bases too; a constant reference keeps their object.
// RUN: for l in 0 3; do %run -k values -o "-w -Wf,--opencl=0 -x vuz++ -O$l" %s i32[7]:0; done | FileCheck %s --check-prefix=VALUES
// VALUES-COUNT-2: i32[]:1,3,6,8,4,11,12
struct Pair { int x, y; };
struct Parts {
  int n, list[2]; Pair pair; int &other; unsigned bits : 5;
  Parts(int i, int &r) : n(i), other(r), bits(i) { list[1] = i + 1; pair.y = i + 3; }
};
struct Near : Parts { int own; Near(int i, int &r) : Parts(i, r), own(0) {} };
struct Far : virtual Parts { int own; Far(int i, int &r) : Parts(i, r), own(0) {} };
static Near near_by(int i, int &r) { return Near(i, r); }
extern "C" void values(int *out) {
  int other = 7, Parts::*n = &Parts::n;
  out[0] = Near(1, other).n; out[1] = near_by(2, other).list[1]; out[2] = Far(3, other).pair.y;
  Near(1, other).other = 8; out[3] = other;
  out[4] = near_by(4, other).bits;
  const int &kept = near_by(11, other).n; out[5] = kept;
  out[6] = near_by(12, other).*n;
}

// A class can have a base twice, once as a virtual one. Each is made and copied by itself.
// RUN: for l in 0 3; do %run -k twice -o "-w -Wf,--opencl=0 -x vuz++ -O$l" %s i32[4]:0; done | FileCheck %s --check-prefix=TWICE
// TWICE-COUNT-2: i32[]:5,2,7,8
struct Again { int a, b; Again() : a(1), b(2) {} }; struct Shares : virtual Again { Shares() { a = 5; } };
struct Twice : Shares, Again { };
extern "C" void twice(int *out) {
  Twice one; Shares &shares = one; out[0] = shares.a; out[1] = shares.b;
  shares.a = 7; Twice copy = one, assigned; shares.a = 8; assigned = one;
  out[2] = ((Shares &)copy).a; out[3] = ((Shares &)assigned).a;
}
