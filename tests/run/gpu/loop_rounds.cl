// A loop that lanes leave in different rounds: EXEC itself holds those that are still in it. So a round of 100 has its four
// operations and a branch.
// RUN: %run -c -t hestel -g 64 -l 64 %s i32[64]:0 i32[64]:100 | FileCheck -check-prefix=FEW %s
// RUN: %run -c -t deverel -g 64 -l 64 %s i32[64]:0 i32[64]:100 | FileCheck -check-prefix=MORE %s
// RUN: %run -t gpus -g 4 -l 4 %s i32[4]:0 i32[]:0,3,1,7 | FileCheck %s
// FEW: instructions: {{[56][0-9][0-9]$}}
// MORE: instructions: {{[56][0-9][0-9]$}}
// CHECK: i32[]:1,13,2,61
kernel void k(global int* out, global const int* in) {
  int i = get_global_id(0), n = in[i], s = 1;
  for (int k = 0; k < n; ++k) s = (s ^ k) + n;
  out[i] = s;
}
