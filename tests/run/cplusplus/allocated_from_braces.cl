// C++11: new T{...} gives values to the members of an aggregate, arguments to a constructor, and zero to the rest.
// RUN: for o in O0 O3 Wf,--no_defer_parse_function_templates; do \
// RUN:   %run -k test -o "-w -x vuz++ -Wf,--opencl=0,--c++11 -$o" %s i32[10]:9; done | FileCheck %s
// CHECK-COUNT-3: i32[]:3456,10,0,15,78,9,0,37,2001,42
typedef __typeof__(sizeof 0) size_t;
static char memory[256];
void *operator new(size_t n) {
  for (size_t i = 0; i < n; ++i) memory[i] = 7;
  return memory;
}
struct Plain { int a, b; short c[2]; };
struct Built { int x, y; Built(int x, int y = 5) : x(x), y(y) {} Built() : x(7), y(8) {} };
struct Copied { int n; Copied(int n) : n(n) {} Copied(const Copied &c) : n(c.n + 100) {} ~Copied() {} };
struct Holder { int a; Copied c; };
template <class T> T *make(int i) { return new T{i, 7}; }
template <class T> T *make_with_parts(int i) { return new T{i, 1, {2}}; }

extern "C" void test(int *out) {
  Plain *p = new Plain{3, 4, {5, 6}};
  out[0] = p->a * 1000 + p->b * 100 + p->c[0] * 10 + p->c[1];
  p = new Plain{1};
  out[1] = p->a * 10 + p->b + p->c[1];
  out[2] = (new Plain{})->b;
  Built *b = new Built{1};
  out[3] = b->x * 10 + b->y;
  b = new Built{};
  out[4] = b->x * 10 + b->y;
  out[5] = *new int{9};
  out[6] = *new int{};
  out[7] = make<Plain>(3)->a * 10 + make<Built>(3)->y;
  Holder *h = new Holder{2, Copied(1)};
  out[8] = h->a * 1000 + h->c.n;
  p = make_with_parts<Plain>(4);
  out[9] = p->a * 10 + p->c[0];
}
