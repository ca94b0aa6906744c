// What initialisers compute when the program runs.
// RUN: %run -k k %s i32[16]:0 i32:5 | FileCheck %s
// RUN: %run -o -O3 -k k %s i32[16]:0 i32:5 | FileCheck %s
// RUN: %run -k again %s i32[]:3,3,0 | FileCheck --check-prefix=AGAIN %s
// RUN: (! %ir --no_wrap_diagnostics -DLARGE %s 2>&1) | FileCheck --check-prefix=LARGE %s
// LARGE: too many initializer values
// CHECK: i32[]:5,0,5,6,0,10,5,5,5,5,9,5,0,2,8,5
struct P { int x, y; };
struct Q { char c; struct P p[2]; int4 v; };
kernel void k(global int *out, int n) {
  struct P a = {n}, b = a, w[3] = {b, {1, n + 1}, [2].y = n * 2};
  struct Q q = {n, {1, 2, n, 4}, (int4)(n, 2, (int2)(3, n))};
  int m[3][2] = {{n}, {n, n}, [0][1] = 9};
  local struct Q shared;
  shared = q;
  int i = 0;
  out[i++] = a.x; out[i++] = a.y; out[i++] = w[0].x; out[i++] = w[1].y; out[i++] = w[2].x; out[i++] = w[2].y;
  out[i++] = q.c; out[i++] = q.p[1].x; out[i++] = q.v.w; out[i++] = m[0][0]; out[i++] = m[0][1]; out[i++] = m[1][1];
  out[i++] = m[2][0]; out[i++] = shared.p[0].y; out[i++] = ((struct P){n, 8}).y; out[i++] = ((int[]){4, n, 6})[n - 4];
}

// A condition that is also the result.
// AGAIN: i32[]:1,1,3
kernel void again(global int *p) {
  int a = p[0], b = p[1];
  p[0] = (a == b) ?: (a && p[2]);
  p[1] = (a != b) ?: (a || p[2]);
  p[2] = a ?: (a < b);
}

#ifdef LARGE
constant char large[] = {[2000000000] = 1};
kernel void use(global char* out) { *out = large[*out]; }
#endif
