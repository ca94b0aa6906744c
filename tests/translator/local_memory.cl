// A kernel's own variables in local memory belong to its work-group.
// RUN: %run -k reverse -g 8 -l 4 %s i32[]:1,2,3,4,5,6,7,8 | FileCheck %s
// RUN: %run -o -O3 -k reverse -g 8 -l 4 %s i32[]:1,2,3,4,5,6,7,8 | FileCheck %s
// CHECK: i32[]:104,103,102,101,108,107,106,105
kernel void reverse(global int* p) {
  local char pad;
  local int buffer[4], sum;
  int i = get_global_id(0), l = get_local_id(0);
  if (l == 0) {
    pad = 1;
    sum = 0;
  }
  buffer[l] = p[i];
  barrier(CLK_LOCAL_MEM_FENCE);
  if (l == 3)
    for (int j = 0; j < 4; j++) sum += buffer[j] > 0;
  barrier(CLK_LOCAL_MEM_FENCE);
  p[i] = buffer[3 - l] + 25 * sum * pad;
}
// Whoever jumps over its declaration finds it, too.
// RUN: for o in -O0 -O3; do %run -k jump -o $o %s i32[]:0,0; %run -k jump -o $o %s i32[]:1,0; done | FileCheck --check-prefix=JUMP %s
// JUMP-COUNT-2: i32[]:{{0,17[[:space:]]*i32..:1,18}}
kernel void jump(global int* p) {
  switch (p[0]) {
    local int first;
    case 0: first = 7; p[1] = first; break;
    local int second[2];
    default: second[1] = 8; p[1] = second[1];
  }
  if (p[0]) goto inside;
  {
    local int third;
  inside:
    third = 10;
    p[1] += third;
  }
}
kernel void plain(global int* p) { p[0] = 1; }
// The host gives as much as they take.
// RUN: %ir --march=x86-64 %s | FileCheck --check-prefix=LARGE %s
// LARGE: @__OpenCL_large_metadata = {{.*}} i64 3000000000, <{ i64, i64, i64 }>
kernel void large(global int* p) {
  local char bytes[3000000000u];
  bytes[p[0]] = 1;
}
