// Blocks and jumps, run on the host for each work-item.
// RUN: %run -g 6 -l 3 %s i32[6]:0 local:12 | FileCheck %s
// RUN: %run -o -O3 -g 6 -l 3 %s i32[6]:0 local:12 | FileCheck %s
// CHECK: i32[]:19906,9912,-92,50608,41012,31526
int triangle(int n) {
  int s = 0;
  for (int j = 0; j <= n; j += 1) s += j;
  return s;
}

kernel void k(global int* p, local int* l) {
  int i = get_global_id(0);
  int s = triangle(i);
  if (i > 2 && s) p[i] = s;
  else p[i] = -1;
  switch (i) {
    case 0: s = 5; break;
    case 2 ... 3: s = 7; break;
    case 4: s = 1;
    default: s += 10;
  }
  while (s > 100) {
    s = s / 2;
    if (s == 50) continue;
  }
  do s = s + 1;
  while (s < 3);
  p[i] = p[i] * 100 + s;
  l[get_local_id(0)] = i;
  barrier(CLK_LOCAL_MEM_FENCE);
  p[i] += 10000 * l[get_local_size(0) - 1 - get_local_id(0)];
}
