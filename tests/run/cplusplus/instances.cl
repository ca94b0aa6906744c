// Instances of templates: their virtual functions are there also where nobody wrote the constructor; a template can be
// an argument. Copies leave out bit fields without a name. Whoever ends an object needs its class. What is
// instantiated elsewhere is there all the same if it's inline.
// RUN: %run -k k -o "-Wf,--opencl=0 -x vuz++" %s i32[6]:0 | FileCheck %s
// CHECK: i32[]:3,4,5,12,6,10
struct Shape { virtual int sides() const = 0; };
template <class T> struct Counted : Shape { int sides() const { return T::count; } };
struct Triangle : Counted<Triangle> { enum { count = 3 }; };
struct Square : Counted<Square> { enum { count = 4 }; };
template <class T> struct Box { T value; };
template <class T, template <class> class In> struct Kept { In<T> in; };
struct Part {
  int n;
  Part(int i) : n(i) { }
  Part(const Part &o) : n(o.n + 1) { }
};
struct Fields {
  Part part;
  unsigned a : 5, : 0, b : 3, : 4;
  Fields() : part(1), a(9), b(1) { }
};
template <class T> struct Ended {
  int *at;
  ~Ended() { *at = sizeof(T) + 2; }
};
void end(Ended<int> *object) { object->~Ended(); }
template <class T> struct Added {
  T one(T t) { return t + 1; }
  T two(T t);
  template <class U> U three(U u);
};
template <class T> inline T four(T t) { return t + 4; }
extern template struct Added<int>;
extern template int four(int);
extern template int Added<int>::three(int);
template <class T> inline T Added<T>::two(T t) { return t + 2; }
template <class T> template <class U> inline U Added<T>::three(U u) { return u + 3; }
extern "C" void k(int *out) {
  Triangle t;
  Square s;
  const Shape *shapes[] = {&t, &s};
  for (int i = 0; i < 2; ++i) out[i] = shapes[i]->sides();
  Kept<int, Box> kept = {{5}};
  out[2] = kept.in.value;
  Fields from, to(from);
  out[3] = to.part.n + to.a + to.b;
  int *last = out + 4;
  end((Ended<int> *)&last);
  Added<int> added;
  out[5] = four(added.three(added.two(added.one(0))));
}
