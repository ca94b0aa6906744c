// A product of matrices by tiles in local memory. The same numbers as by clang's front end.
// RUN: %cc %s > %t.ll
// RUN: %run -o -O0 -g 4,4 -l 4,4 %s \
// RUN:   f32[]:0,6,7,3,5,2,5,3,7,6,0,0,6,7,3,5 f32[]:0,8,0,2,1,10,3,6,6,3,10,1,2,0,8,0 'f32[16]:0' i32:4 > %t.out
// RUN: %run -o -O0 -g 4,4 -l 4,4 %t.ll \
// RUN:   f32[]:0,6,7,3,5,2,5,3,7,6,0,0,6,7,3,5 f32[]:0,8,0,2,1,10,3,6,6,3,10,1,2,0,8,0 'f32[16]:0' i32:4 | diff %t.out -
// RUN: %run -o -O3 -g 4,4 -l 4,4 %s \
// RUN:   f32[]:0,6,7,3,5,2,5,3,7,6,0,0,6,7,3,5 f32[]:0,8,0,2,1,10,3,6,6,3,10,1,2,0,8,0 'f32[16]:0' i32:4 > %t.out
// RUN: %run -o -O3 -g 4,4 -l 4,4 %t.ll \
// RUN:   f32[]:0,6,7,3,5,2,5,3,7,6,0,0,6,7,3,5 f32[]:0,8,0,2,1,10,3,6,6,3,10,1,2,0,8,0 'f32[16]:0' i32:4 | diff %t.out -
kernel void k(global const float* a, global const float* b, global float* c, int n) {
  local float ta[4][4], tb[4][4];
  int x = get_global_id(0), y = get_global_id(1), lx = get_local_id(0), ly = get_local_id(1);
  float s = 0;
  for (int t = 0; t < n; t += 4) {
    ta[ly][lx] = a[y * n + t + lx]; tb[ly][lx] = b[(t + ly) * n + x];
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int i = 0; i < 4; ++i) s = fma(ta[ly][i], tb[i][lx], s);
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  c[y * n + x] = s;
}
