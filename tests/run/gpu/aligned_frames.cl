// A function's array of wide vectors lies where their alignment wants it, whatever its caller keeps in front.
// RUN: %run -o -w %s i32[2]:0 i32:3 | FileCheck %s
// RUN: %run -o -w -t gpus %s i32[2]:0 i32:3 | FileCheck %s
// CHECK: i32[]:-306340396,1324158
__attribute__((noinline)) int wide(int i, int j, int v) {
  int16 a[3];
  for (int k = 0; k < 3; ++k) a[k] = (int16)(v + k);
  int* p = (int*)a;
  p[i] = 100;
  p[j] += 1;
  int sum = ((size_t)a & 63) != 0;
  for (int k = 0; k < 48; ++k) sum = sum * 3 + p[k];
  return sum;
}
kernel void k(global int* out, int n) {
  int b[5];
  for (int k = 0; k < 5; ++k) b[k] = k * n;
  b[n & 3] += wide(n, n + 20, n);
  int sum = 0;
  for (int k = 0; k < 5; ++k) sum = sum * 7 + b[k];
  out[0] = sum;
  out[1] = wide(n + 3, 4, b[1]);
}
