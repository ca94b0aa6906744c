// Operators, references, temporaries that only one branch makes, jumps out of blocks, templates.
// RUN: for t in host gpus; do for l in 0 3; do %run -t $t -o "-w -x vuz++ -O$l" %s i32[18]:0 i32:1; done; done | FileCheck %s
// CHECK-COUNT-4: i32[]:88,3,1,11,3,33,1,11,21,444444,9,11,2,10,7,5,100,7399
namespace N {
struct V { float x, y; V(float a, float b) : x(a), y(b) {} V operator+(const V &o) const { return V(x + o.x, y + o.y); }
  V &operator+=(const V &o) { x += o.x; y += o.y; return *this; } float dot(const V &o) const { return x * o.x + y * o.y; } };
int f(int a) { return a; } int f(float a) { return 2; }
}
struct Log { int *p; int d; Log(int *l, int x) : p(l), d(x) { *p = *p * 10 + d; } Log(const Log &o) : p(o.p), d(o.d + 1) { *p = *p * 10 + d; } ~Log() { *p = *p * 10 + d; } int get() const { return d; } };
struct To { int4 *p; int4 *operator->() const { return p; } };
struct Fours { operator int4() const { return 4; } };
struct Arr { int n; Arr() : n(7) {} ~Arr() { n = 0; } };
Log mk(int *l) { Log a(l, 3); return a; }
int take(Log a) { return a.get(); }
template <class T> T twice(T t) { return t + t; }
kernel void k(global int *out, int n) {
  N::V a(1, 2), b(3, 4);
  a += b; N::V c = a + b;
  out[0] = (int)c.dot(a); out[1] = N::f(1) + N::f(1.5f);
  int log = 0;
  out[2] = n > 0 ? take(Log(&log, 1)) : take(mk(&log));
  out[3] = log; log = 0;
  out[4] = n < 0 ? take(Log(&log, 1)) : take(mk(&log));
  out[5] = log; log = 0;
  { const Log &r = n ? Log(&log, 1) : mk(&log); out[6] = r.get(); }
  out[7] = log;
  Arr arr[3]; Arr two[2][2]; out[8] = arr[0].n + arr[2].n + two[1][1].n;
  log = 0;
  int i = 0;
  again: ; { Log z(&log, 4); if (i++ < 2) goto again; }
  out[9] = log;
  int &r = i; (r = 4) += 3; ++(++r); out[10] = i; out[11] = twice(4) + (int)twice(1.5f);
  log = 0; while (Log *q = i-- > 7 ? (Log *)&log : 0) { log += 1; (void)q; } out[12] = log;
  int bits = 5;
  for (i = 0; i < 4; ++i) i & 1 ? bits |= 1 << i : bits &= ~(1 << i);
  out[13] = bits; i = 9;
  out[14] = !n ? 1 : n < 0 ? i = 2 : i -= 2;
  { namespace M = N; namespace L = M; out[15] = L::f(3) + M::f(1.5f); }
  out[16] = (n > 0 ? "ab" : "cd")[1] + sizeof(n ? "x" : "y");
  int4 v = 1, w = 3;
  (v = w).x = 2; (v.x += 1) += 4; ++(++v.z); (v.wy = w.yz).x = 8;
  To to = { &v }; ++to->z;
  local int4 shared;
  (shared.yx.x = v.y) += 6;
  out[17] = v.x * 1000 + v.y * 100 + v.w * 10 + v.z + shared.y + (int4)(Fours()).w;
}
