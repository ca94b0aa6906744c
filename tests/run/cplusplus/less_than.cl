// "<" behind a member or a vector's component, though a template has its name.
// RUN: for t in host gpus; do %run -t $t -o "-x vuz++" %s i32[5]:0 i32[]:2,3,4,5 || exit 1; done | FileCheck %s
// RUN: %run -o "-x vuz++ -w -Wf,--c++11 -DPACKS" %s i32[5]:0 i32[]:2,3,4,5 | FileCheck %s --check-prefix PACKS
// CHECK-COUNT-2: i32[]:1,0,1,1,0
// PACKS: i32[]:1,0,1,1,3
template <class T> T size(T t) { return t; }
template <class T> T x(T t) { return t; }
template <class T> struct count { };
struct Box { int size, count; };
template <class T> int is_small(T t) { return t.size < 3 && t.count > 3; }
int both(int a, int b) { return a + 2 * b; }
#ifdef PACKS
template <class... T> int pass(Box b, T... t) { return both(b.size < 3, t...); }
#endif
kernel void test(global int *o, global int4 *v) {
  Box b = {v->x, v->z};
  o[0] = b.size < 3;
  o[1] = b.count < 3;
  o[2] = v->x < 3;
  o[3] = is_small(b);
#ifdef PACKS
  o[4] = pass(b, 1);
#endif
}
