// The first of a kernel's own variables isn't where null points.
// RUN: for t in host gpus; do %run -t $t -g 5 -l 5 %s i32[5]:0; done | FileCheck %s
// RUN: %run -t gpus -w -g 5 -l 5 %s i32[5]:0 | FileCheck %s
// CHECK: i32[]:1,11,111,1111,11111
struct Node { struct Node* next; int value; };
kernel void k(global int* y) {
  const int i = get_global_id(0);
  struct Node nodes[5];
  for (int j = 0, value = 1; j < 5; ++j, value *= 10) nodes[j] = (struct Node){j ? &nodes[j - 1] : 0, value};
  int sum = 0;
  for (struct Node* node = &nodes[i]; node; node = node->next) sum += node->value;
  y[i] = sum;
}
