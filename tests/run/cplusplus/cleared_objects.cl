// T() is zero where no constructor of the source begins it, whatever the memory held. An empty class has no byte to
// clear or to copy: as a base it lies where a member is.
// RUN: for t in host gpus; do for l in 0 3; do %run -t $t -k k -o "-w -x vuz++ -O$l" %s i32[12]:0 i32[24]:9; done; done | FileCheck %s
// RUN: for l in 0 3; do %run -k bases -o "-w -x vuz++ -Wf,--opencl=0 -O$l" %s i32[7]:9; done | FileCheck %s --check-prefix=BASES
// CHECK-COUNT-4: i32[]:1,0,0,1,0,1,7,1,0,7,3,0
// BASES-COUNT-2: i32[]:0,0,2,0,4,5,6
struct One { int n; One() : n(1) {} };
struct Total { int sum; One one; int last; int both() { return sum + last; } };
struct Ended { int a; ~Ended() { a = 7; } };
struct Empty {};
struct Behind : Empty { One one; Behind() : Empty() { Empty e; static_cast<Empty &>(*this) = e; } };
struct Holder { Total t[2]; Behind b; Holder() : t() {} };

#ifdef __OPENCL_VERSION__
global void *operator new[](size_t n, global int *pool, int at) { return pool + at; }
void operator delete[](global void *) {}
inline int unused(local Total *t) { return t->both(); }

kernel void k(global int *out, global int *pool) {
  global Holder *h = new (pool) Holder();
  out[0] = h->b.one.n;
  out[1] = h->t[1].sum;
  out[2] = h->t[1].both();
  out[3] = h->t[1].one.n;
  for (int i = 0; i < 2; ++i) {
    Total t = Total();
    out[4] += t.sum + t.last;
    t.sum = t.last = 5;
  }
  Behind a, b;
  b.one.n = 7;
  out[5] = a.one.n;
  a = b;
  out[6] = a.one.n;
  Total braces[2] = {};
  out[7] = braces[1].one.n + braces[1].last;
  global Ended *e = new (pool, 1) Ended[3]();
  out[8] = e[2].a;
  delete[] e;
  out[9] = e[2].a;
  global Total *t = new (pool, 12) Total[3]();
  out[10] = t[0].one.n + t[1].one.n + t[2].one.n;
  out[11] = t[0].sum + t[1].last + t[2].sum;
}
#else
typedef __typeof__(sizeof 0) size_t;
void *operator new(size_t, void *p) { return p; }
struct Virtual { int v; Virtual() : v(4) {} virtual int get() const { return v; } };
struct Left : virtual Virtual { int a; One one; Total t; };
struct Whole : Left { int b; Whole() : Left(), b(5) {} int get() const { return 6; } };

extern "C" void bases(int *out) {
  char memory[sizeof(Whole)];
  for (size_t i = 0; i < sizeof memory; ++i) memory[i] = 1;
  Whole *w = new (memory) Whole;
  const Virtual *v = w;
  out[0] = w->a;
  out[1] = w->t.last;
  out[2] = w->one.n + w->t.one.n;
  out[3] = w->t.sum;
  out[4] = v->v;
  out[5] = w->b;
  out[6] = v->get();
}
#endif
