// Fast functions stay functions of numbers: none ends up calling itself.
// RUN: for o in '' -cl-fast-relaxed-math '-cl-unsafe-math-optimizations -O0' -fuse-native=all; do \
// RUN:   ulimit -t 60; %run -o "$o" %s f32[]:1.7 i32[16]:0 || exit 1; done | FileCheck %s
// CHECK-COUNT-4: i32[]:130,130,130,547,547,325,325,5012,5012,53,53,77,23,-491,377,-101
kernel void k(global float* p, global int* out) {
  float x = p[0];
  float results[] = {native_sqrt(x), half_sqrt(x),    sqrt(x),      native_exp(x),         exp(x), native_exp2(x),
                     exp2(x),        native_exp10(x), exp10(x),     native_log(x),         log(x), log2(x),
                     log10(x),       pow(-x, 3.0f),   pow(x, 2.5f), pow(-x, -13.0f) * 1000};
  for (int i = 0; i < 16; ++i) out[i] = rint(results[i] * 100);
}
