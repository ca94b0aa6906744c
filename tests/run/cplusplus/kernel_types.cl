// What kernels have besides numbers and objects, where C++ makes, passes and ends values: vectors, images, samplers, and
// elements of buffers, whose memory belongs to their type.
// RUN: for t in host gpus; do for l in 0 3; do %run -t $t -o "-w -x vuz++ -Wf,--c++11 -O$l" %s f32image2d[6,4]:0,0,9 \
// RUN:   i32[13]:0,20,3,4,5; done; done | FileCheck %s
// CHECK-COUNT-4: i32[]:9,0,32,1,43,45,9,11,13,1,66,1,40
constant sampler_t nearest = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST;
template <class T> struct Mean {
  T sum;
  Mean() : sum(T()) {}
  ~Mean() { T *p = &sum; p->~T(); sum.~T(); sum.T::~T(); }
  void add(T t) { sum += t; }
};
struct Grid {
  int cell;
  Grid(int cell) : cell(cell) {}
  Grid(read_only image2d_t i, int columns) : cell(get_image_width(i) / columns) {}
  int columns(read_only image2d_t i) const { return get_image_width(i) / cell; }
  int operator()(read_only image2d_t i) const { return get_image_height(i) / cell; }
  float operator()(read_only image2d_t i, sampler_t s, int x) const { return read_imagef(i, s, (int2)(x, 0)).x; }
  Grid &operator+=(read_only image2d_t i) { cell += get_image_width(i); return *this; }
};
template <class T> T twice(const T &t) { return t + t; }
template <class T> T front(T *t) { return t[0]; }
template <class T> struct View {
  T *first;
  T get(int i) const { return first[i]; }
  T &at(int i) const { return first[i]; }
};
int width(int) { return 1; }
int width(const int4 &) { return 4; }
int kind(float4) { return 1; }
int kind(int4 v) { return v.w; }
struct Number {
  int n;
  operator int() const { return n; }
};
kernel void k(read_only image2d_t picture, global int *out) {
  Mean<int4> m;
  m.add((int4)(1, 2, 3, 4));
  m.add((int4)(5));
  const Mean<int> none;
  Grid g(2);
  out[0] = twice(out[1]) + front(out + 2);
  View<global int> v = {out + 3};
  v.at(2) = v.get(0) * 10 + v.get(1);
  out[4] = out[0];
  out[0] = m.sum.w;
  out[1] = none.sum + float3().y;
  out[2] = g.columns(picture) * 10 + g(picture);
  out[3] = Grid(picture, 6).cell;
  out[6] = (int)g(picture, nearest, 2);
  View<int> own = {&g.cell};
  own.at(0) += 9;
  out[7] = g.cell;
  Grid h(7);
  out[8] = (h += picture).cell;
  auto is_wide = [&](int least) { return get_image_width(picture) > least; };
  out[9] = is_wide(2) + is_wide(9);
  int4 c = (int4)(1, 2, 3, 4);
  (is_wide(2) ? c.xz : c.yw) *= 10;    // they have no address
  out[10] = c.x + c.y + c.z + c.w + twice(is_wide(9) ? c.yz : c.wx).y;
  out[11] = width(1.5f);               // filling a vector comes last
  Number number = {40};
  out[12] = kind(number);              // with what is nearest to its elements
}
