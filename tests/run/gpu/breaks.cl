// Where lanes leave a loop, its mask loses them, and a branch asks whether some stay: none goes around that.
// RUN: %run -t hestel -v -g 4 -l 4 %s i32[16]:0 i32[]:1,7,30,1000 i32:5 | FileCheck %s
// CHECK: v_cmp_lt_i32
// CHECK-NEXT: s_andn2_b64 [[INSIDE:s\[[0-9:]+\]]], [[INSIDE]], vcc
// CHECK-NEXT: s_cbranch_scc0
// CHECK-NEXT: s_mov_b64 exec, [[INSIDE]]
// CHECK: i32[]:364,22,0,0,13,0,0,0,0,0,823,0,0,607,0,0
// CHECK-NEXT: i32[]:1098,1826,2473,3001
kernel void count(global int* odd, global int* x, int most) {
  int i = get_global_id(0), y = x[i], k = 0;
  while (true) {
    y = 3 * y + 1;
    if (y > 1000) break;
    if (y & 4) odd[4 * (k & 3) + i] = y;
    if (++k > most) break;
  }
  x[i] = y + k;
}
