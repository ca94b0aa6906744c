// Bases, classes around them and what pointers to members lead to lie in the memory of the whole object. Objects that
// convert to vectors are operands like vectors.
// RUN: for l in 0 3; do %run -k k -o "-x vuz++ -O$l" %s i32[7]:0 i32[5]:0; done | FileCheck %s
// RUN: for l in 0 3; do %run -k k -t gpus -o "-x vuz++ -O$l" %s i32[7]:0 i32[5]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:13,24,30,40,1010,18,27
struct A { int a; A(int x) : a(x) { } int get() const { return a; } };
struct B { int b; B(int x) : b(x) { } int get() const { return b; } };
struct C : A, B { int c; C(int x) : A(x), B(x + 1), c(x + 2) { } int sum() const { return A::get() + B::get() + c; } };
// A null pointer stays one, however far it goes.
// RUN: for t in host gpus; do for l in 0 3; do %run -k null -t $t -o "-x vuz++ -O$l" %s i32[3]:0 i32:0; done; done | FileCheck %s --check-prefix=NULL
// NULL-COUNT-4: i32[]:1,1,1
struct D : C { int d; D() : C(1) {} };
struct E : B, D { E() : B(1) {} };
kernel void null(global int *out, int zero) {
  D *d = (D *)(size_t)zero;
  B *b = d;
  C *c = d;
  out[0] = b == 0;
  b = c;
  out[1] = b == 0;
  struct F : D { int f; };
  struct G : F { int g; } *g = 0;
  b = g;
  out[0] &= b == 0;
  E *e = 0;
  A *a = static_cast<D *>(e);
  out[2] = a == 0;
}
static C made(int x) { return C(x); }
struct Vector { int4 v; operator int4() const { return v; } };

kernel void k(global int *out, global C *g) {
  local int room[3];
  local C *l = (local C *)room;
  new (g) C(3);
  new (l) C(7);
  global B *gb = g;
  local B *lb = l;
  out[0] = g->sum() + static_cast<global C *>(gb)->c - gb->get();
  out[1] = l->sum();
  int B::*m = &B::b;
  int C::*n = m;
  g->*n = 10;
  lb->*m = 20;
  out[2] = gb->b + lb->b;
  A a = *g;
  B b = *l;
  out[3] = a.a * 5 + b.b + l->*n / 4;
  Vector v = {(int4)(10)};
  int4 w = v, x = w * v;
  out[4] = (x + w).y * 9 + (v + 10).x;
  new (g) C(made(5));
  C eight(8);
  l = new (room) C(eight);
  out[5] = g->sum();
  out[6] = l->sum();
}

// A function can be for objects in one memory alone, private ones too.
// RUN: for t in host gpus; do for l in 0 3; do %run -k own -t $t -o "-w -x vuz++ -O$l" %s i32[13]:0 i32[1]:7; done; done | FileCheck %s --check-prefix=OWN
// OWN-COUNT-4: i32[]:4,2,3,11,1100,-70,-69,5,6,12,12,12,8
struct Held { int x; long operator<(long n) const { return x + n; } int operator>(int n) const { return x + n; } };
int operator<(Held, int) { return 0; }                   // takes a copy, which is no better
template <class T> int operator>(const T &, long) { return 0; }          // nor is what takes objects from anywhere,
int operator>(const __global Held &h, int) { return h.x + 1; }           // but this one alone is for that memory
struct Owned : Held {
  Owned(int v) { x = v; }
  int where() __private const { const Owned *o = this; return o->x + 1; }
  int where() __global { return 2; }
  int where() __local { return 3; }
  Owned &set(int v) __private { x = v; return *this; }
  operator int() __private { return x * 100; }
  operator float() __global { return x * -10; }
  template <class T> T plus(T t) __private { return t + x; }
};
constant struct Fixed { int x; int get() __constant { return x; } } fixed = {12};
kernel void own(global int *out, global Owned *g) {
  local int memory;
  Owned p(3);
  out[0] = p.where();
  out[1] = g->where();
  out[2] = ((local Owned *)&memory)->where();
  out[3] = p.set(9).set(10).where();
  out[4] = p.set(11);
  out[5] = *g;
  out[6] = *g + 1;
  out[7] = Owned(4).where();
  out[8] = Owned(4).plus(2);
  out[9] = fixed.get();
  out[10] = *(global Held *)g < 5l;
  out[11] = Held(p) > 1;
  out[12] = *(global Held *)g > 5;
}

// So can constructors, which the memory of the new object chooses.
// RUN: for t in host gpus; do for l in 0 3; do %run -k constructed -t $t -o "-w -x vuz++ -O$l" %s i32[8]:0 i32[4]:0; done; done | FileCheck %s --check-prefix=MADE
// MADE-COUNT-4: i32[]:1,3,4,107,2,109,5,6
struct Made {
  int x;
  Made(int v) { x = v; }
  Made(int v) __global { x = v + 100; }
  Made() __private { x = 3; }
  Made() __global { x = 2; }
};
struct Copied {
  int x;
  Copied(int v) { x = v; }
  Copied(int v) __global { x = v + 100; }
  Copied(const Copied &c) { x = c.x + 1; }               // what the argument is counts first
  operator int() const { return x; }
};
struct Around { Made made; Around(int v) : made(v) { } };
inline global void *operator new(size_t n, global int *p) { return p; }
kernel void constructed(global int *out, global int *memory) {
  Made a(1), b, c = 4;
  out[0] = a.x;
  out[1] = b.x;
  out[2] = c.x;
  out[3] = (new (memory) __global Made(7))->x;
  out[4] = (new (memory) __global Made)->x;
  out[5] = (new (memory) __global Around(9))->made.x;
  out[6] = Around(5).made.x;
  Copied five(5);
  out[7] = (new (memory) __global Copied(five))->x;
}
