// Each lane sorts 8 numbers of its own. With optimisation they lie in registers.
// RUN: %run -t gpus -k sort -g 2 -l 2 %s i32[]:5,3,2,7,9,1,0,4,8,7,6,5,4,3,2,1 'i32[16]:0' | FileCheck %s
// RUN: %run -t jandrel -c -k sort -g 2 -l 2 %s i32[]:5,3,2,7,9,1,0,4,8,7,6,5,4,3,2,1 'i32[16]:0' | FileCheck %s --check-prefix=OWN
// RUN: %run -t deverel -c -o '-O0 -scopt=2' -k sort -g 2 -l 2 %s i32[]:5,3,2,7,9,1,0,4,8,7,6,5,4,3,2,1 'i32[16]:0' \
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

// Pairs in a heap of each lane: a longer array, where the next place depends on what lies there.
// RUN: for t in host gpus; do %run -t $t -k smallest -g 4 -l 4 %s i32[]:9,3,7,1,8,4 i32[4]:0 i32:6; done | FileCheck --check-prefix=HEAP %s
// HEAP-COUNT-2: i32[]:3,3,1,1
kernel void smallest(global const int* keys, global int* result, int count) {
  struct { int key, number; } heap[40];
  const int lane = get_global_id(0);
  for (int i = 0; i < count; ++i) {
    const int key = keys[i] ^ lane;
    int at = i;
    for (; at && heap[(at - 1) / 2].key > key; at = (at - 1) / 2) heap[at] = heap[(at - 1) / 2];
    heap[at].key = key, heap[at].number = i;
  }
  result[lane] = heap[0].number;
}
