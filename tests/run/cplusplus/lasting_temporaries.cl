// What a reference is bound to lasts as long as the reference: outside of functions, in aggregates, in static variables.
// Bound to a part of a temporary it keeps the whole. A copy of such a part is one object more, and no other ends. What a
// constructor binds to a member ends with the constructor.
// RUN: for l in 0 3; do %run -k k -o "-Wf,--opencl=0 -x vuz++ -w -O$l" %s i32[23]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:7,8,1,2,17,3,4,26,26,1,1,9427,56,65,4,33,0,2,4,-3,656,4313,43
static int ended;
struct A { int a; A(int k) : a(k) { } ~A() { ended = ended * 10 + a; } };
struct D : A { int d; D(int k) : A(k), d(k + 1) { } };
static int g() { return 17; }
static const A &r = A(7);
static const int &sum = r.a + 1;
struct R { int x; const A &b; const int &n; };
static R s = { A(1).a, A(2), g() };
struct Plain { int i; };
static Plain plain() { Plain p = { 3 }; return p; }
static const Plain &w = plain();
static const A &base = D(4);
static int one() { static const A &t = A(9); static const int &z = g(); return t.a + z; }
struct Two { A a, b; Two() : a(5), b(6) { } };
static Two two() { return Two(); }
struct Heirs { D first, second; Heirs() : first(1), second(4) { } };
struct Owner { A a; Plain plain; Owner() : a(4) { plain.i = 3; } };
static Owner owner() { return Owner(); }
struct Referrer { const A &a; Referrer() : a(A(3)) { ended = a.a + 1; } };
static int copies, living;
struct Counted {
  Counted() { ++living; }
  Counted(const Counted &) { ++living, ++copies; }
  ~Counted() { --living; }
  int read() const { return 10 * copies + living; }
};
struct Whole { Counted part; };
struct Heir : Whole { int own; };
static Heir heir() { return Heir(); }

extern "C" void _main();
extern "C" void __destroy_static_objects();
extern "C" void k(int *out) {
  _main();
  const int values[] = { r.a, sum, s.x, s.b.a, s.n, w.i, base.a, one(), one(), ended };
  for (int i = 0; i < 10; ++i) out[i] = values[i];
  out[10] = ended;
  ended = 0;
  __destroy_static_objects();
  out[11] = ended;
  ended = 0;
  {
    const A &part = two().b;
    const int &number = two().a.a;
    out[12] = ended + number * 10 + part.a;
  }
  out[13] = ended % 100;
  ended = 0;
  const int &inherited = Heirs().second.a;
  out[14] = ended * 10 + inherited;
  {
    Counted behind_comma = (++ended, heir().part), by_pointer = heir().*&Whole::part, whole = ({ ++ended; by_pointer; });
    out[15] = 10 * copies + living;
  }
  out[16] = living;
  copies = 0;
  { const Counted &kept = heir().*&Whole::part, &behind_comma = (++ended, heir().part); out[17] = kept.read(); }
  out[18] = sizeof(({ heir().part.read(); 1; }));
  struct Bits { int before : 3, i : 4; } bits = { 1, -3 };
  const int &copy = ({ bits; }).i;       // a bit-field has no address
  out[19] = copy;
  ended = 0;
  { const A &copied = A(two().b); }
  out[20] = ended;
  ended = 0;
  { const Plain &copied = Plain(owner().plain); out[21] = 10 * ended + copied.i; }
  ended = 0;
  { const Plain &part = (++ended, owner().plain); out[21] = 100 * out[21] + 10 * ended + part.i; }
  ended = 0;
  { Referrer referrer; out[22] = ended; }
}
