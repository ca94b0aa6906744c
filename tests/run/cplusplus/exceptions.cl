// Exceptions on the host: who takes them, and what ends on the way.
// RUN: for l in 0 1 3; do %run -o "-x vuz++ -Wf,--exceptions -w -O$l" -k steps -g 4 %s i32[12]:0; done | FileCheck %s --check-prefix=STEPS
// RUN: for l in 0 1 3; do %run -o "-x vuz++ -Wf,--exceptions -w -O$l" -k handlers -g 7 %s i32[7]:0 i32[7]:0; done | FileCheck %s --check-prefix=HANDLERS
// RUN: for l in 0 1 3; do %run -o "-x vuz++ -Wf,--exceptions -w -O$l" -k barriers -g 4 -l 4 %s i32[4]:0; done | FileCheck %s --check-prefix=BARRIERS
// RUN: for l in 0 1 3; do %run -o "-x vuz++ -Wf,--exceptions -w -O$l" -k parts %s i32[4]:0; done | FileCheck %s --check-prefix=PARTS
// RUN: for l in 0 1 3; do %run -o "-x vuz++ -Wf,--exceptions -w -O$l" -k made -g 3 %s i32[3]:0; done | FileCheck %s --check-prefix=MADE
// RUN: ! %run -t deverel -o "-x vuz++ -Wf,--exceptions -w" %s i32[12]:0 >%t 2>&1; FileCheck %s --check-prefix=GPU <%t

// GPU: error: support for exception
// STEPS-COUNT-3: i32[]:100,2121,15,100,21,6,300,2121,17,300,21,8
struct Obj { int *log; int d; Obj(int *l, int n) : log(l), d(n) {} ~Obj() { *log = *log * 10 + d; } };
int work(int n, int *log) { Obj a(log, 1), b(log, 2); if (n & 1) throw n * 100; return n; }
kernel void steps(global int *out) {
  int n = get_global_id(0), r = 0, log = 0, steps = 0;
  try { steps = 5 + n; r = work(n, &log); steps += 10; r += work(n + 1, &log); steps += 100; } catch (int x) { r = x; }
  out[3 * n] = r;
  out[3 * n + 1] = log;
  out[3 * n + 2] = steps;
}

struct A { int a; A(int x) : a(x) {} };
struct B { int b; B(int x) : b(x) {} };
struct D : A, B {
  int *log;
  D(int x, int *l) : A(x), B(x + 1), log(l) {}
  D(const D &o) : A(o.a), B(o.b), log(o.log) { *log += 1000; }
  ~D() { *log += 1; }
};
void thrower(int n, int *log) {
  switch (n) {
    case 0: throw 7;
    case 1: throw 2.5f;
    case 2: throw D(40, log);
    case 3: { D d(50, log); throw d; }
    case 4: throw (const char *)0;
    case 5: throw &n;
  }
}
int again(int n, int *log) {
  try { thrower(n, log); }
  catch (float f) { return (int)(f * 2); }
  catch (...) { *log += 100; throw; }
  return -1;
}
// HANDLERS: i32[]:7,5,41,51,77,79,-1
// HANDLERS-NEXT: i32[]:10103,10003,10104,11105,10103,10103,10003
// HANDLERS-COUNT-2: i32[]:10103,10003,10104,11105,10103,10103,10003
kernel void handlers(global int *results, global int *logs) {
  int n = get_global_id(0), r = 0, log = 0;
  try { r = again(n, &log); }
  catch (int x) { r = x; }
  catch (B &b) { r = b.b; }
  catch (const char *p) { r = p == 0 ? 77 : 78; }
  catch (void *p) { r = p != 0 ? 79 : 80; }
  for (int i = 0; i < 3; ++i) {
    try { D d(1, &log); if (i == 1) continue; if (i == 2) break; throw i; } catch (int) { log += 10000; }
  }
  results[n] = r;
  logs[n] = log;
}

// Work-items wait inside "try" and get their own exceptions; one that nobody catches ends its work-item alone.
// BARRIERS: Uncaught exception: float
// BARRIERS-NEXT: i32[]:102,2,112,113
// BARRIERS-COUNT-2: i32[]:102,2,112,113
kernel void barriers(global int *results) {
  int n = get_local_id(0), r = 0;
  try {
    barrier(CLK_LOCAL_MEM_FENCE);
    if (n >= 2) throw n;
    r = 2;
  } catch (int x) { r = 10 + x; }
  barrier(CLK_LOCAL_MEM_FENCE);
  results[n] = r;
  if (n == 1) throw 1.5f;
  results[n] += 100;
}

// What was made of an object before its constructor failed.
struct P { int *l; P(int *l) : l(l) { if (*l % 10 == 2) throw 5; *l += 1; } ~P() { *l += 10; } };
struct Q { P a, b, c; Q(int *l) : a(l), b(l), c(l) {} };
int allowed() throw(int) { throw 1; }
int forbidden() throw() { throw 1; }
// PARTS: Exception that isn't allowed here: int
// PARTS-NEXT: i32[]:110,22,22,0
// PARTS-COUNT-2: i32[]:110,22,22,0
kernel void parts(global int *results) {
  int log = 0, log2 = 0, r = 0;
  try { Q q(&log); } catch (int x) { r = x; }
  try { P p[4] = {P(&log2), P(&log2), P(&log2), P(&log2)}; } catch (int x) { r += x; }
  try { allowed(); } catch (int x) { r += 100; }
  results[0] = r;
  results[1] = log;
  results[2] = log2;
  forbidden();
  results[3] = 1;
}

// What is caught by value is a copy. The exception whose own copy fails leaves no trace. Vectors lie where AVX wants them.
// RUN: %run -o "-x vuz++ -Wf,--exceptions -w" -k copies %s i32[4]:0 | FileCheck %s --check-prefix=COPIES
// COPIES: i32[]:41,1002,91,1
struct C { int v; int *log; C(int x, int *l) : v(x), log(l) {} C(const C &o) : v(o.v + 1), log(o.log) { *log += 1000; } ~C() { *log += 1; } };
struct E { E() {} E(const E &o) { throw 9; } };
int misplaced() { try { throw (float16)(2); } catch (float16 &v) { return (size_t)&v % sizeof v; } }
kernel void copies(global int *results) {
  int log = 0, r = 0;
  try { throw C(40, &log); } catch (C c) { results[0] = c.v; }
  results[1] = log;
  E e;
  try { try { throw 1; } catch (int) { try { throw e; } catch (int n) { r = n; } throw; } } catch (int n) { r = r * 10 + n; }
  results[2] = r;
  results[3] = misplaced() + 1;
  try { throw 1; } catch (int) { results[3] += misplaced(); }
}

// A destructor that an exception runs may throw the one in the handler again, and catch it: both go on as before. And
// what is thrown may be an array, which is a pointer then.
// RUN: %run -o "-x vuz++ -Wf,--exceptions -w" -k repeated %s i32[5]:0 | FileCheck %s --check-prefix=REPEATED
// REPEATED: i32[]:1,2,3,3,5
struct Again { int *n; Again(int *n) : n(n) {} ~Again() { try { throw; } catch (int x) { *n = x; } } };
typedef int Row[3];
void throws_row(Row &row) throw(Row) { throw row; }
kernel void repeated(global int *results) {
  int n = 0;
  try { throw 1; } catch (int) {
    try { Again a(&n); throw 2; } catch (int) { results[0] = n; try { throw; } catch (int x) { results[1] = x; } }
  }
  try { try { throw 3; } catch (int) { Again a(&n); throw; } } catch (int x) { results[2] = n; results[3] = x; }
  Row row = {5, 6, 7};
  try { throws_row(row); } catch (int *first) { results[4] = *first; }
}

// The copy that a handler gets may throw for itself alone.
// RUN: %run -o "-x vuz++ -Wf,--exceptions -w" -k failing_copy %s i32[2]:0 | FileCheck %s --check-prefix=FAILING
// FAILING: Exception that isn't allowed here: float
// FAILING-NEXT: i32[]:7,0
struct F { int *log; F(int *l) : log(l) {} F(const F &f) { try { throw 7; } catch (int i) { *f.log = i; } throw 2.5f; } };
kernel void failing_copy(global int *results) {
  try { try { throw F((int *)results); } catch (F f) { results[1] = 1; } } catch (...) { results[1] = 2; }
}

// While one exception is being made, others come and go: those that are taken there, and the one that leaves it undone.
int taken(int n) {
  try { throw n + 1; } catch (int i) { return i; }
  return 0;
}
int undone(int n) {
  if (n & 1) throw 2.5f;
  return taken(n);
}
// MADE-COUNT-3: i32[]:302,25,504
kernel void made(global int *out) {
  int n = get_global_id(0), r = 0;
  for (int i = 0; i < 100; ++i) {
    try { throw taken(undone(n)); }
    catch (int x) { try { throw taken(x); } catch (int y) { r = x + y * 100; } }
    catch (float f) { r = (int)(f * 10); }
  }
  out[n] = r;
}
