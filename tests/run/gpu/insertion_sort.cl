// Each lane sorts 8 numbers of its own. With optimisation they lie in registers.
// RUN: %run -t gpus -g 2 -l 2 %s i32[]:5,3,2,7,9,1,0,4,8,7,6,5,4,3,2,1 'i32[16]:0' | FileCheck %s
// RUN: %run -t jandrel -c -g 2 -l 2 %s i32[]:5,3,2,7,9,1,0,4,8,7,6,5,4,3,2,1 'i32[16]:0' | FileCheck %s --check-prefix=OWN
// RUN: %run -t deverel -c -o '-O0 -scopt=2' -g 2 -l 2 %s i32[]:5,3,2,7,9,1,0,4,8,7,6,5,4,3,2,1 'i32[16]:0' \
// RUN:   | FileCheck %s --check-prefixes=OWN,CHECK
// OWN: private 0 in 0 dwords
// CHECK: i32[]:0,1,2,3,4,5,7,9,1,2,3,4,5,6,7,8
kernel void sort(global const int* in, global int* out) {
  int v[8], first = 8 * get_global_id(0);
  for (int i = 0; i < 8; ++i) v[i] = in[first + i];
  for (int i = 1; i < 8; ++i) {
    int x = v[i], j = i - 1;
    for (; j >= 0 && v[j] > x; --j) v[j + 1] = v[j];
    v[j + 1] = x;
  }
  for (int i = 0; i < 8; ++i) out[first + i] = v[i];
}
