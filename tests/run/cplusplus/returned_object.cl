// What returns its object returns a reference to the memory in which that lies.
// RUN: for t in host gpus; do for l in 0 3; do %run -t $t -o "-x vuz++ -Wf,--c++11 -O$l" %s i32[]:0,0,0,2 local:4 i32[]:1; done; done | FileCheck %s
// CHECK-COUNT-4: i32[]:9,8,15,430
struct P {
  int x;
  P &add(const P &o) { x += o.x; return *this; }
  P *me() { return this; }
};
template <class T> struct Box {
  T v;
  Box &operator+=(T t) { v += t; return (*this); }
};

struct T {
  int x;
  T &set(int i) { x = i; return *this; }
  T &add(int i) {
    if (i > 3) return set(x + i);
    return add(i + 4);
  }
  T operator*(int o) const { T t = {x * o}; return t; }
  T &operator*=(int o) {
    struct Factor { int v; int get() { return v; } };
    Factor f = {o};
    return *this = *this * f.get();
  }
  T &twice() { return x += 0, (*this *= 2); }
  T &changed() { return [&](int i) { return x += i; }(1), *this; }
  T &chosen(int i) {
    switch (i) {
      case 1: { return *this; }
      default: return set(3), *this;
    }
  }
};

kernel void k(global int *o, local P *l, global Box<int> *g) {
  P q = {2};
  l[0].x = 5;
  l[0].me()->add(q).add(q);
  o[0] = l[0].x;
  (*g += 3) += 4;
  o[1] = g->v;
  o[2] = q.add(q).me()->x + 11;
  global T *t = (global T *)o + 3;
  (t->add(1) *= 3).twice().changed().chosen(1).x *= 10;
}
