// Objects whose class declares no constructor that copies: they are copied all the same, or come from a conversion. And
// members of anonymous unions and structures that a constructor names.
// RUN: for t in host gpus; do for l in 0 3; do %run -k copies -t $t -o "-x vuz++ -w -O$l" %s i32[8]:0; done; done | FileCheck %s
// RUN: for t in host gpus; do for l in 0 3; do %run -k returned -t $t -o "-x vuz++ -w -O$l" %s i32[8]:0; done; done | FileCheck %s --check-prefix=RETURNED
// RUN: %run -k caught -o "-x vuz++ -w -Wf,--exceptions -DEXCEPTIONS" %s i32[1]:0 | FileCheck %s --check-prefix=CAUGHT
// RUN: %run -k arms -o "-x vuz++ -w -Wf,--exceptions -DEXCEPTIONS" %s i32[6]:0 | FileCheck %s --check-prefix=ARMS
// CHECK-COUNT-4: i32[]:5,6,7,10,11,12,13,20
// RETURNED-COUNT-4: i32[]:3,1,7,2,135,15,18,213
// CAUGHT: i32[]:5
// ARMS: i32[]:1000,14,2012,2000,3,103
struct Ended { int n; ~Ended() { n = 0; } };
struct Made { int n; Made(int i) : n(i) {} };
struct Source {
  Ended ended;
  int k;
  operator Ended() const { return ended; }
  operator Made() const { return Made(k); }
};
struct Holder { Ended e; Holder(const Ended &o) : e(o) {} };
struct Unnamed {
  int a;
  struct { int b, c; };
  union { int d, e; struct { int f; }; };
  Unnamed(int n) : a(n), b(n + 1), c(n + 2), d(n + 3) {}
  Unnamed(long n) : f(int(n)) {}
};
kernel void copies(global int *out) {
  Ended a;
  a.n = 5;
  Source s;
  s.ended.n = 6;
  s.k = 7;
  Holder h(a);
  Ended b(s);
  Made m(s);
  Unnamed u(10), v(20L);
  out[0] = h.e.n;
  out[1] = b.n;
  out[2] = m.n;
  out[3] = u.a;
  out[4] = u.b;
  out[5] = u.c;
  out[6] = u.e;
  out[7] = v.d;
}
// What a function returns by its name is the caller's own object. Of two that it may return, one is copied.
struct Counted_ends { int *ends, n; Counted_ends(int *ends, int n) : ends(ends), n(n) {} ~Counted_ends() { ++*ends; } };
Counted_ends named(int *ends) { Counted_ends e(ends, 2); ++e.n; return e; }
Counted_ends one_of_two(int *ends, int i) {
  Counted_ends e(ends, 6);
  if (i) return e;
  return Counted_ends(ends, 7);
}
// What has no copy constructor is copied byte by byte, in arrays, too.
struct Begun { int n; Begun() : n(3) {} };
struct Copied { int copies; Copied() : copies(0) {} Copied(const Copied &o) : copies(o.copies + 1) {} };
struct Row { Copied first; Begun rest[2][2]; Ended last[2]; };
int copied_row(const Row &r) { Row copy = r; return copy.first.copies * 100 + copy.rest[1][1].n * 10 + copy.last[1].n; }
// The copy constructor takes named objects alone, so another one copies what a conversion function gives, once.
struct Part { int n; Part(int i) : n(i) {} };
struct Named : Part { Named(int i) : Part(i) {} Named(const Part &o) : Part(o.n + 10) {} Named(Named &o) : Part(o.n + 20) {} };
struct Gives { int k; operator Named() const { Named r = Named(0); r.n = k; return r; } };
int taken(Named n) { return n.n; }
// Its own assignment takes what may change. So a template suits the other parts better than their copy does.
struct Changes { int n; Changes &operator=(Changes &o) { n = o.n++; return *this; } };
struct Any { int n; template <class T> Any &operator=(T &o) { n = o.n + 10; return *this; } };
struct Parts { Changes c; Any a[2]; };
kernel void returned(global int *out) {
  int ends = 0;
  { Counted_ends e = named(&ends); out[0] = e.n; }
  out[1] = ends;
  ends = 0;
  { Counted_ends e = one_of_two(&ends, 0); out[2] = e.n; }
  out[3] = ends;
  Row row;
  row.last[1].n = 5;
  out[4] = copied_row(row);
  Gives g = {5};
  out[5] = taken(g);
  g.k = 8;
  Named n = g;
  out[6] = n.n;
  Parts from = {{1}, {{2}, {3}}}, to;
  to = from;
  out[7] = from.c.n * 100 + to.a[1].n;
}
#ifdef EXCEPTIONS
kernel void caught(global int *out) {
  Ended a;
  a.n = 5;
  try { throw a; } catch (Ended e) { out[0] = e.n; }
}
// "c ? a : throw x" is a itself.
struct Counted { int n; Counted(int i) : n(i) {} Counted(const Counted &o) : n(o.n + 100) {} ~Counted() { n = 0; } };
int &pick(int &a, int i) { return i < 2 ? a : throw i; }
kernel void arms(global int *out) {
  for (int i = 0; i < 4; i++) {
    Counted a(5);
    int b = 7;
    try {
      (i ? a : throw 1).n = i + 10;
      const Counted &r = i == 3 ? throw 2 : a;
      out[i] = r.n;
      pick(b, i) = 3;
      out[i] += b;
    } catch (int x) { out[i] += x * 1000; }
  }
  Counted y = out[0] ? Counted(3) : throw 1, z = out[0] ? y : throw 1;
  out[4] = y.n;
  out[5] = z.n;
}
#endif
