// What no GPU can run ends the compile, with the reason in the build log.
// RUN: not %run -t deverel -o -DLOCAL %s i32[]:1 2>&1 | FileCheck --check-prefix LOCAL %s
// LOCAL: E012:Insufficient Local Resources!
// RUN: not %run -t deverel -w -o -DPRIVATE %s i32[]:1 2>&1 | FileCheck --check-prefix PRIVATE %s
// PRIVATE: E013:Insufficient Private Resources!
// RUN: for o in -DRECURSION -DRING "-DRING -fno-macro-call"; do not %run -t deverel -o "$o" %s i32[]:1 2>&1; done \
// RUN:   | FileCheck --check-prefix RECURSION %s
// RECURSION-COUNT-3: E022:Recursive Function detected!
// RUN: not %run -t deverel -o -DCAST %s i32[]:1 2>&1 | FileCheck --check-prefix CAST %s
// CAST: warning: invalid type conversion
// CAST: E028:Flat address is not supported!
// RUN: not %run -t deverel -o '-w -DUNDEFINED' %s i32[]:1 2>&1 | FileCheck --check-prefix UNDEFINED %s
// UNDEFINED: memcmp is called but not defined
// RUN: not %run -t deverel -o -DEXTERN %s i32[]:1 2>&1 | FileCheck --check-prefix EXTERN %s
// EXTERN: table is called but not defined
// RUN: not %run -t deverel -o '-O0 -fno-macro-call -DTWICE' %s i32[]:1 2>&1 | FileCheck --check-prefix TWICE %s
// TWICE: Without calls, {{.*}} is too large
#ifdef TWICE
int a(int x, global int* y) { return x ^ y[1]; }
#define CALLS(f, g) int g(int x, global int* y) { y[0] = x = f(x / 7, y); return f(x, y); }
#define FOUR(f, g) CALLS(f, f##1) CALLS(f##1, f##2) CALLS(f##2, f##3) CALLS(f##3, g)
FOUR(a, b) FOUR(b, c) FOUR(c, d) FOUR(d, e) FOUR(e, f) FOUR(f, g) FOUR(g, h)
kernel void k(global int* y) { y[0] = h(1, y); }
#endif
#ifdef UNDEFINED
int memcmp(const void*, const void*, uint);
kernel void k(global int* y) {
  int a = y[0], b = 1;
  y[0] = memcmp(&a, &b, 4);
}
#endif
#ifdef EXTERN
extern constant int table[4];
kernel void k(global int* y) { y[0] = table[y[0]]; }
#endif
#ifdef CAST
kernel void k(global int* y) {
  int own, *q = y[0] ? (int*)y : &own;
  *q = 5;
}
#endif
#ifdef LOCAL
kernel void k(global int* y) {
  local int a[8193];
  a[get_local_id(0)] = y[0];
  barrier(CLK_LOCAL_MEM_FENCE);
  y[0] = a[1];
}
#endif
#ifdef PRIVATE
kernel void k(global int* y) {
  volatile int a[0x40000000L];  // 4 GB
  a[y[0]] = 1;
  y[0] = a[1];
}
#endif
#ifdef RECURSION
int f(int n) { return n < 2 ? n : f(n - 1) * 3 + f(n - 2); }
kernel void k(global int* y) { y[0] = f(y[0]); }
#endif
#ifdef RING
int g(int n);
__attribute__((noinline)) int f(int n) { return n < 2 ? n : g(n - 1) * 3 + n; }
__attribute__((noinline)) int g(int n) { return n < 3 ? n : f(n - 2) + f(n - 1); }
kernel void k(global int* y) { y[0] = f(y[0]); }
#endif
