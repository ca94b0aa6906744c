// Where a pointer is after thirty choices, nobody computes for each way there: that would take a billion steps.
// RUN: ulimit -t 30; for t in host gpus; do for O in 0 3; do \
// RUN:   %run -t $t -o -O$O %s 'i32[2]:0' i32:0x5a5a5a5a || exit 1; done; done | FileCheck %s
// CHECK-COUNT-4: i32[]:45,-228252414
#define TEN(step, n) step(n) step(n + 1) step(n + 2) step(n + 3) step(n + 4) step(n + 5) step(n + 6) step(n + 7) \
  step(n + 8) step(n + 9)
#define THIRTY(step) TEN(step, 0) TEN(step, 10) TEN(step, 20)
kernel void k(global int *out, int x) {
  int a[64], sum = 0;
  for (int i = 0; i < 64; ++i) a[i] = i;
  int *p = a;
#define OR(i) p = x >> (i) & 1 ? p + 1 : p + 3; p -= (i) & 1; *p += i;
  THIRTY(OR)
  out[0] = p - a;
  p = a;
#define IF(i) if (x >> (i) & 1) ++p; *p += i;
  THIRTY(IF)
  for (int i = 0; i < 64; ++i) sum = sum * 3 + a[i];
  out[1] = sum;
}
