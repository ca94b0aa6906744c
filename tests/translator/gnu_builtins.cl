// GNU C functions that no header declares: of constants they are constants, too.
// RUN: for t in host gpus "gpus -w"; do %run -t $t -o -w %s i32[24]:0 f32[]:nan,inf,1,1e-40,0 i32:12; done | FileCheck %s
// CHECK-COUNT-3: i32[]:3130,12,28,2,3,0,0,2,60,2,3,0,2,8,10001,1002,113,104,105,3,6,498,1,1
constant int bits = __builtin_clz(1) * 100 + __builtin_ctz(8) * 10 + __builtin_isnan(0.0f);
int arr(void) {
  int a[__builtin_popcount(7)];
  return sizeof a;
}
kernel void k(global int* o, global float* f, int n) {
  int i = 0;
  o[i++] = bits;
  o[i++] = arr();
  o[i++] = __builtin_clz(n);
  o[i++] = __builtin_ctz(n);
  o[i++] = __builtin_ffs(n);
  o[i++] = __builtin_ffs(n - 12);
  o[i++] = __builtin_parity(n);
  o[i++] = __builtin_popcount(n);
  o[i++] = __builtin_clzl(n);
  o[i++] = __builtin_ctzll(n);
  o[i++] = __builtin_ffsl(n);
  o[i++] = __builtin_parityll(n);
  o[i++] = __builtin_popcountll(n);
  o[i++] = __builtin_abs(n - 20);
  for (int k = 0; k < 5; ++k)
    o[i++] = __builtin_isnan(f[k]) * 10000 + __builtin_isinf(f[k]) * 1000 + __builtin_isfinite(f[k]) * 100 +
             __builtin_isnormal(f[k]) * 10 + __builtin_fpclassify(1, 2, 3, 4, 5, f[k]);
  char text[8] = "abcd";
  text[n - 9] = 0;
  o[i++] = __builtin_strlen(text);
  o[i++] = __builtin_strlen("abcdef");
  o[i++] = __builtin_powf(n, 2.5f);
  o[i++] = __builtin_inff() > n;
  o[i++] = __builtin_isnan(__builtin_nanf(""));
}
