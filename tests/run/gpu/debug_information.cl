// Labels of debug information stand among the instructions, its tables between functions,
// without a word of where a function lies and who sees it.
// RUN: %run -t gpus -o -g -g 4 -l 4 %s i32[]:1,2,3,4 | FileCheck %s
// RUN: %run -t gpus -w -o -g -g 4 -l 4 %s i32[]:1,2,3,4 | FileCheck %s
// CHECK: i32[]:0,4,12,24
// A debugger can stop at a branch, whose condition another line has computed.
// RUN: cp %s %t.cl; %binaries compile zoril Deverel "-g -w" %t.cl; llvm-dwarfdump-14 --debug-line %t.cl.elf | FileCheck %s --check-prefix=LINES
// LINES: {{^0x[0-9a-f]+ +}}[[@LINE+9]] {{.*is_stmt}}
__attribute__((noinline)) int square(int x) { return x * x; }
__attribute__((aligned(64), visibility("hidden"))) kernel void k(global int* y) {
  const int i = get_global_id(0);
  int sum = 0;
  for (int j = 0; j < i; ++j) sum += y[i];
  y[i] = sum + square(i) + i;
  const bool isSecond = i == 1;
  y[i] += 0;
  if (isSecond)
    y[i] = y[i] * 4 / 4;
}
