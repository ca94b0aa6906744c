// Templates: each instance is a function or class of its own, for each memory that its objects lie in.
// RUN: for t in host gpus; do for l in 0 3; do %run -t $t -o "-x vuz++ -O$l" %s i32[]:0,0 i32[]:1,2,3,4 f32[]:1,2,3,4 | FileCheck %s || exit 1; done; done
// CHECK: i32[]:10,8
// CHECK: f32[]:2,4,6,8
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
