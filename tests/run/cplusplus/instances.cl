// Instances of templates: their virtual functions are there also where nobody wrote the constructor; a template can be
// an argument.
// RUN: %run -k k -o "-Wf,--opencl=0 -x vuz++" %s i32[3]:0 | FileCheck %s
// CHECK: i32[]:3,4,5
struct Shape { virtual int sides() const = 0; };
template <class T> struct Counted : Shape { int sides() const { return T::count; } };
struct Triangle : Counted<Triangle> { enum { count = 3 }; };
struct Square : Counted<Square> { enum { count = 4 }; };
template <class T> struct Box { T value; };
template <class T, template <class> class In> struct Kept { In<T> in; };
extern "C" void k(int *out) {
  Triangle t;
  Square s;
  const Shape *shapes[] = {&t, &s};
  for (int i = 0; i < 2; ++i) out[i] = shapes[i]->sides();
  Kept<int, Box> kept = {{5}};
  out[2] = kept.in.value;
}
