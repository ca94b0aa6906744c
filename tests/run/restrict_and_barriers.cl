// What others wrote before a barrier is read after it, through `restrict` pointers too.
// RUN: for O in 0 1 2 3 5; do %run -o -O$O -g 4 -l 4 -k direct %s i32[4]:0 i32[4]:0 || exit 1; done | FileCheck %s
// RUN: for O in 0 1 2 3 5; do %run -o -O$O -g 4 -l 4 -k atomic %s i32[4]:0 i32[4]:0 || exit 1; done | FileCheck %s
// CHECK-COUNT-5: {{^}}i32[]:201,301,401,100{{$}}
int neighbour(int i) { return (i + 1) % get_local_size(0); }

kernel void direct(global int *restrict p, global int *out) {
  int i = get_local_id(0);
  p[i] = i + 1;
  int before = p[neighbour(i)];
  barrier(CLK_GLOBAL_MEM_FENCE);
  out[i] = p[neighbour(i)] * 100 + (before == 0);
}

void wait(void) { barrier(CLK_GLOBAL_MEM_FENCE); }
int get(global int *restrict p, int i) { return p[i]; }

kernel void atomic(global int *restrict p, global int *out) {
  int i = get_local_id(0);
  atomic_add(p + i, i + 1);
  int before = get(p, neighbour(i));
  wait();
  out[i] = get(p, neighbour(i)) * 100 + (before == 0);
}
