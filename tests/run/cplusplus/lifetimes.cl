// Objects begin and end in the order of the language: digits of constructors, and of destructors 5 more.
// RUN: for t in host gpus; do for l in 0 3; do %run -k k -t $t -o "-x vuz++ -O$l" %s i32[3]:0; done; done | FileCheck %s
// RUN: for t in host gpus; do ZOR_OPENCL_SPIR=1 %run -k k -t $t -o "-x vuz++" %s i32[3]:0; done | FileCheck -check-prefix=SPIR %s
// RUN: for t in host gpus; do for l in 0 3; do %run -k braces -t $t -o "-x vuz++ -O$l" %s i32[6]:0; done; done | FileCheck -check-prefix=BRACES %s
// CHECK-COUNT-4: i32[]:127616,12349876,10620749
// BRACES-COUNT-4: i32[]:1,13,1276,12376,12376,1237
// SPIR-COUNT-2: i32[]:127616,12349876,10620749
struct Named {
  int *log, d;
  Named(int *l, int x) : log(l), d(x) { *log = *log * 10 + d; }
  ~Named() { *log = *log * 10 + d + 5; }
};
struct A : Named { A(int *l) : Named(l, 1) {} };
struct B : Named { B(int *l) : Named(l, 2) {} };
struct M : Named { M(int *l) : Named(l, 3) {} };
struct D : A, B {
  M m;
  int *log;
  D(int *l) : A(l), B(l), m(l), log(l) { *log = *log * 10 + 4; }
  ~D() { *log = *log * 10 + 9; }
};
struct Below3 : Named {
  Below3(int *l, int x) : Named(l, x) {}
  operator bool() const { return d < 3; }
};
kernel void k(global int *out) {
  int log = 0;
  for (int i = 0; i < 2; ++i) { Named a(&log, 1); if (i) break; Named b(&log, 2); }
  out[0] = log;
  log = 0;
  { D d(&log); }
  out[1] = log;
  log = 0;
  for (int i = 1; Below3 n = Below3(&log, i); log *= 10, i += n.d) {}
  out[2] = log;
}
// Each element may read those in front of it.
static int use(const Named &) { return 0; }
struct Elements { Named a; int b; Named c; int d; };
kernel void braces(global int *out) {
  int log = 0;
  {
    Elements e = {Named(&log, 1), log, Named(&log, 2), e.a.d + log};
    out[0] = e.b;
    out[1] = e.d;
  }
  out[2] = log;
  log = 0;                             // what they make ends behind the last one
  { int a[2] = {use(Named(&log, 1)), use(Named(&log, 2)) + (log = log * 10 + 3) * 0}; }
  out[3] = log;
  log = 0;
  { int4 v = (int4)(use(Named(&log, 1)), use(Named(&log, 2)), log = log * 10 + 3, 0); }
  out[4] = log;
  log = 0;
  { Named a[2] = {Named(&log, 1), (use(Named(&log, 2)), Named(&log, 3))}; out[5] = log; }
}
