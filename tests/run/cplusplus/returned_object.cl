// What returns its object returns a reference to the memory in which that lies.
// RUN: for t in host gpus; do for l in 0 3; do %run -t $t -o "-x vuz++ -O$l" %s i32[]:0,0,0 local:4 i32[]:1; done; done | FileCheck %s
// CHECK-COUNT-4: i32[]:9,8,15
struct P {
  int x;
  P &add(const P &o) { x += o.x; return *this; }
  P *me() { return this; }
};
template <class T> struct Box {
  T v;
  Box &operator+=(T t) { v += t; return (*this); }
};

kernel void k(global int *o, local P *l, global Box<int> *g) {
  P q = {2};
  l[0].x = 5;
  l[0].me()->add(q).add(q);
  o[0] = l[0].x;
  (*g += 3) += 4;
  o[1] = g->v;
  o[2] = q.add(q).me()->x + 11;
}
