// Templates: each instance is a function or class of its own, for each memory that its objects lie in.
// RUN: for t in host gpus; do for l in 0 3; do %run -k k -t $t -o "-x vuz++ -O$l" %s i32[]:0,0 i32[]:1,2,3,4 f32[]:1,2,3,4 | FileCheck %s || exit 1; done; done
// CHECK: i32[]:10,8
// CHECK: f32[]:2,4,6,8
// So are functions that are defined outside, or in local classes, with the names of their place.
// RUN: for t in host gpus; do %run -k places -t $t -o "-x vuz++" %s i32[]:1,2,3 | FileCheck %s --check-prefix=PLACES || exit 1; done
// PLACES: i32[]:3,31,500
template <class T, int N> struct Sum {
  static T of(global const T *p) {
    T sum = 0;
    for (int i = 0; i < N; ++i) sum += p[i];
    return sum;
  }
};

template <class T> struct Box {
  T value;
  T get() const { return value; }
  void set(T t) { value = t; }
};

template <class T> T twice(T t) { return t + t; }

kernel void k(global int *out, global const int *in, global Box<float4> *b) {
  local Box<int> sum;
  sum.set(Sum<int, 4>::of(in));
  b->set(twice(b->get()));
  out[0] = sum.get();
  out[1] = b->get().w;
}

template <class T> T first_and_two(global T *p) {
  typedef T V;
  enum { two = 2 };
  struct L {
    T x;
    T get() const { V y = x; return y + more(); }
    V more() const { return two; }
  };
  return ((global L *)p)->get();
}
template <class T> struct Jar { T x; T get() const; struct Lid; typedef char W; template <class U> int width(U) const; };
template <class U> U Jar<U>::get() const { U y = x; return y; }
template <class W> template <class U> int Jar<W>::width(U) const { return sizeof(W); }   // of the member W
template <class U> struct Jar<U>::Lid { U x; U twice() const { return U(2) * x; } U thrice() const; };
template <class V> V Jar<V>::Lid::thrice() const { return V(3) * x; }
constant Jar<int> ten = {10};
constant Jar<int>::Lid hundred = {100};
kernel void places(global int *p) {
  Jar<int> twenty = {20};
  p[0] = first_and_two(p);
  p[1] = ten.get() + twenty.get() + twenty.width(0);
  p[2] = hundred.twice() + hundred.thrice();
}
