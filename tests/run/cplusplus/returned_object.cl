// What returns its object or a part of it returns a reference to the memory in which that lies.
// RUN: for t in host gpus; do for l in 0 3; do %run -t $t -o "-x vuz++ -Wf,--c++11 -O$l" %s i32[]:0,0,0,2,5,1,2,3,4 local:4 i32[]:1; done; done | FileCheck %s
// CHECK-COUNT-4: i32[]:9,8,15,430,34,10,7,4,9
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

struct Base {
  int x;
  Base &one() { return x += 1, *this; }
  Base &more(int i) { return i > 1 ? one().one() : (x += i, *this); }
  Base *where(int i) { if (i != x) return 0; return i ? &*this : nullptr; }
};
struct Derived : Base {
  Derived &operator++() { return this->Derived::add(1); }
  Derived &add(int i) { return Base::more(i), (*this).set(x); }
  Derived &set(int i) { x = i; return *(i ? this : me()); }
  Derived *self() { return &++*this; }
  Derived *me() { return this; }
  Base &base() { return Base::more(1); }
};

struct Row {
  int v[2];
  int &operator[](int i) { return v[i]; }
  int *end() { return v + 2; }
  int &largest() { return v[0] > v[1] ? v[0] : v[1]; }
  int &other(int &v) { return v; }
};
struct Table {
  Row rows[2];
  Row &operator[](int i) { return rows[i]; }
  int &at(int i, int j) { return (*this)[i][j]; }
  Row *operator->() { return rows; }
};
struct Holder {
  Table table;
  int &second() { return table->v[1]; }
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
  global Derived *d = (global Derived *)o + 4;
  (++*d).add(3).base().more(2).where(11)->x += 20;
  d->self()->base().x += d->where(1) ? 5 : 1;
  global Table *table = (global Table *)(o + 5);
  (*table)[0][0] = 10;
  table->at(1, 0) *= 2;
  int i = 4;
  table->rows[0].other(i) += 1;
  (*table)[1].largest() = 4;
  table->rows[1].end()[-1] += i;
  ((global Holder *)table)->second() = 7;
}
