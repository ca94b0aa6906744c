// The attribute "cleanup": every way out of a block calls the functions of its variables, the latest first.
// RUN: %run %s i32[32]:0 | FileCheck %s
// RUN: %run -o -O3 %s i32[32]:0 | FileCheck %s
// CHECK: i32[]:22,3,2,1,3,2,10,11,1,3,2,10,11,12,1,3,2,10,11,12,20,1,99,0,4,2,0,0,100,7,13,20
typedef struct { global int* out; int id; } entry;

void drop(entry* e) {
  int n = ++e->out[0];
  e->out[n] = e->id;
}
#define ENTRY(name, id) entry name __attribute__((cleanup(drop))) = {out, id}

int leave(global int* out, int way) {
  ENTRY(a, 1);
  {
    ENTRY(b, 2);
    ENTRY(c, 3);
    if (way == 0) return out[0] + 100;   // read before drop counts
  }
  for (int i = 0; i < 3; ++i) {
    ENTRY(d, 10 + i);
    if (i == 1 && way == 1) break;
    if (way == 2) continue;
    out[24]++;
  }
  switch (way) {
    case 3: {
      ENTRY(e, 20);
      break;
    }
    default: out[25]++;
  }
  return out[0];
}

kernel void k(global int* out) {
  for (int i = 0; i < 4; ++i) out[28 + i] = leave(out, i);
  ENTRY(last, 99);
}
