// Functions of GNU C whose value is known are constants.
// RUN: %fe --il %s | FileCheck %s
int __builtin_clz(uint x);
int __builtin_ctzl(ulong x);
int __builtin_ffs(int x);
int __builtin_parity(uint x);
int __builtin_popcountll(ulong x);
int __builtin_isnan(float x);
float __builtin_powf(float x, float y);

kernel void k(global int *p, global float *f) {
  // CHECK: expr (p[0] = 31)
  p[0] = __builtin_clz(1);
  // CHECK: expr (p[1] = 32)
  p[1] = __builtin_clz(0);
  // CHECK: expr (p[2] = 3)
  p[2] = __builtin_ctzl(8);
  // CHECK: expr (p[3] = 0)
  p[3] = __builtin_ffs(0);
  // CHECK: expr (p[4] = 1)
  p[4] = __builtin_parity(7);
  // CHECK: expr (p[5] = 64)
  p[5] = __builtin_popcountll(~0UL);
  // CHECK: expr (p[6] = 0)
  p[6] = __builtin_isnan(1.0f);
  // CHECK: expr (p[7] = __builtin_clz({{.*}}p[0]
  p[7] = __builtin_clz(p[0]);
  // CHECK: expr (f[0] = (1024.0F))
  f[0] = __builtin_powf(2.0f, 10.0f);
  // CHECK: expr (f[1] = __builtin_powf(
  f[1] = __builtin_powf(2.0f, 2.5f);
}
