// Thousands of instructions without a jump: processors get their code in parts.
// RUN: for l in 0 2; do %run -o -O$l -g 2 %s i32[]:5,6; done | FileCheck %s
// CHECK-COUNT-2: i32[]:372738428,114083616
#define TIMES_4(x) x x x x
#define TIMES_1024(x) TIMES_4(TIMES_4(TIMES_4(TIMES_4(TIMES_4(x)))))
kernel void k(global uint* io) {
  const size_t i = get_global_id(0);
  uint a = io[i], table[4] = {a, 1, 2, 3};
  TIMES_1024(a = a * 5 + table[a & 3]; table[a >> 9 & 3] ^= a;)
  io[i] = a;
}
