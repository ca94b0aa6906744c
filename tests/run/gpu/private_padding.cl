// Copies of structures also move what lies between their members, which nobody has written.
// RUN: %run -t gpus -o -O3 -g 4 -l 4 %s i32[4]:0 i32:1 | FileCheck %s
// CHECK: i32[]:21,22,23,24
struct Padded {
  int2 a;
  int b;
};

kernel void test(global int* out, int i) {
  struct Padded s[3];
  const int id = get_global_id(0);
  for (int k = 0; k < 3; ++k) s[k].a = id + k, s[k].b = 10 * k;
  s[i - 1] = s[i + 1];
  s[i].b = s[i - 1].b + 1;
  out[id] = s[i].b + s[i - 1].a.x - 2;
}
