// Functions that stay functions: each has its own private memory behind its caller's.
// RUN: for t in host gpus; do %run -t $t -k frames -g 4 -l 4 %s i32[]:5,6,7,8; done | FileCheck --check-prefix FRAMES %s
// FRAMES: i32[]:16,166,536,1198
__attribute__((noinline)) int line(int a, int b) { return a * b + 1; }
__attribute__((noinline)) int4 mirror(int4 a) { return a.wzyx * line(a.x, 2); }
// RUN: %run -t gpus -k frames -o -fno-macro-call -g 4 -l 4 %s i32[]:5,6,7,8 | FileCheck --check-prefix FRAMES %s
kernel void frames(global int* y) {
  const int i = get_global_id(0);
  int4 v = mirror((int4)(i, 2, 3, y[i]));
  y[i] = line(v.x, v.y) + v.w;
}

// A kernel without arrays of its own, whose argument points to local memory.
// RUN: for t in host gpus; do %run -t $t -k sums -g 8 -l 4 %s i32[]:1,2,3,4,5,6,7,8 local:16; done \
// RUN:   | FileCheck --check-prefix SUMS %s
// SUMS-COUNT-2: i32[]:10,10,10,10,26,26,26,26
kernel void sums(global int* y, local int* part) {
  const int l = get_local_id(0), i = get_global_id(0);
  part[l] = y[i];
  for (int n = 2; n; n >>= 1) {
    barrier(CLK_LOCAL_MEM_FENCE);
    if (l < n) part[l] += part[l + n];
  }
  barrier(CLK_LOCAL_MEM_FENCE);
  y[i] = part[0];
}

// Each function's formats have numbers of their own.
// RUN: for t in host gpus; do %run -t $t -k speaks %s i32[]:1; done | FileCheck --check-prefix SPEAKS %s
// SPEAKS: kernel 1
// SPEAKS-NEXT: done
// SPEAKS-NEXT: function 3
// SPEAKS: kernel 1
// SPEAKS-NEXT: done
// SPEAKS-NEXT: function 3
__attribute__((noinline)) int answer(int x) {
  printf("function %d\n", x);
  return x + 1;
}
kernel void speaks(global int* y) {
  printf("kernel %d\n", *y);
  printf("done\n");
  *y = answer(3);
}

// Tables and numbers in any order, and more arguments than a function has.
// RUN: for t in host gpus "gpus -w"; do %run -t $t -o -w -k takes -g 5 -l 5 %s i32[5]:0; done | FileCheck --check-prefix TAKES %s
// TAKES-COUNT-3: i32[]:3,5,11,21,35
constant int squares[5] = {0, 1, 4, 9, 16};
__attribute__((noinline)) int take(int at, constant int* from, char factor) { return from[at] * factor; }
int three() { return 3; }
kernel void takes(global int* y) {
  const int i = get_global_id(0);
  y[i] = take(i, squares, 2) + three(i, y);
}
