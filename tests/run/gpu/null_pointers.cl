// The first of a kernel's own variables isn't where null points.
// RUN: for t in host gpus "gpus -w"; do %run -t $t -k k -g 5 -l 5 %s i32[5]:0; done | FileCheck %s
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

// Nor do the first of a group's variables, and the first that an argument points to.
// RUN: for t in host gpus "gpus -w"; do %run -t $t -k shared %s i32[4]:0 i32:1; done | FileCheck --check-prefix SHARED %s
// SHARED-COUNT-3: i32[]:3,-1,4,0
// RUN: for t in host gpus "gpus -w"; do %run -t $t -k passed %s i32[2]:0 i32:1 local:4; done \
// RUN:   | FileCheck --check-prefix PASSED %s
// PASSED-COUNT-3: i32[]:5,-1
int valueAt(local int* p) { return p ? *p : -1; }
kernel void shared(global int* y, int isFirst) {
  local int first, second;
  first = 3;
  second = 4;
  y[0] = valueAt(isFirst ? &first : 0);
  y[1] = valueAt(isFirst ? 0 : &first);
  y[2] = valueAt(isFirst ? &second : 0);
}
kernel void passed(global int* y, int isThere, local int* p) {
  *p = 5;
  y[0] = valueAt(isThere ? p : 0);
  y[1] = valueAt(isThere ? 0 : p);
}

// Null may come from zeroed memory alone.
// RUN: for t in host gpus "gpus -w"; do %run -t $t -k zeroed %s i32[]:2,0,0,0; done | FileCheck --check-prefix ZEROED %s
// ZEROED-COUNT-3: i32[]:0,0,1,0
kernel void zeroed(global int* y) {
  local int first;
  local int* all[8] = {0};
  all[y[0]] = &first;
  for (int i = 0; i < 4; ++i) y[i] = all[i] == &first;
}

// Nor is it the first one's address as a number.
// RUN: for t in host gpus "gpus -w"; do %run -t $t -k numbers %s i32[]:1,0; done | FileCheck --check-prefix NUMBERS %s
// NUMBERS-COUNT-3: i32[]:1,2
kernel void numbers(global int* y) {
  local int first;
  first = 3;
  local int* p = y[0] ? &first : 0;
  y[1] = (size_t)p == 0 ? 1 : 2;
}

// Where nobody asks for null, arrays may fill all local memory.
// RUN: for t in host gpus "gpus -o -O0"; do %run -t $t -k full %s i32[1]:7; done | FileCheck --check-prefix FULL %s
// FULL-COUNT-3: i32[]:21
kernel void full(global int* y) {
  local int all[8192];
  all[0] = y[0];
  all[8191] = 2 * y[0];
  local int* end = all + 8191;
  int sum = 0;
  for (local int* p = all; p <= end; p += 8191) sum += *p;
  y[0] = sum;
}
