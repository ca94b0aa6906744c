// Classes for vectors, matrices and complex numbers: operators, conversions and vector literals on arrays in global memory.
// RUN: %run -k test -o "-w -x vuz++" %s f32[12]:1,2,3,4,5,6,7,8,9,10,11,12 f32[6]:0 | FileCheck %s
// RUN: %run -t gpus -k test -o "-w -x vuz++" %s f32[12]:1,2,3,4,5,6,7,8,9,10,11,12 f32[6]:0 | FileCheck %s
// CHECK: f32[]:19,22,43,50,7,16
struct V {
  float2 v;
  V(float x, float y) : v((float2)(x, y)) {}
  V(float2 w) : v(w) {}
  operator float2() const { return v; }
  float dot(const V &o) const { return v.x * o.v.x + v.y * o.v.y; }
};
V operator+(const V &a, const V &b) { return (float2)(a.v + b.v); }
struct M {
  float2 rows[2];
  V column(int i) const { return i ? V(rows[0].y, rows[1].y) : V(rows[0].x, rows[1].x); }
  V row(int i) const { return rows[i]; }
  M &operator*=(const M &b) {
    M a = *this;
    for (int i = 0; i < 2; ++i) rows[i] = (float2)(a.row(i).dot(b.column(0)), a.row(i).dot(b.column(1)));
    return *this;
  }
};
struct C {
  float re, im;
  C(float r, float i = 0) : re(r), im(i) {}
  C operator*(const C &o) const { return C(re * o.re - im * o.im, re * o.im + im * o.re); }
  C &operator+=(const C &o) { re += o.re; im += o.im; return *this; }
};
kernel void test(global M *m, global M *out) {
  M a = m[0], b = m[1];
  a *= b;
  out[0] = a;
  global C *c = (global C *)&m[2], *sum = (global C *)&out[1];
  C z = C(c[0].re, c[0].im) * C(0, 1);
  z += 17;
  *sum = C((V(z.re, z.im) + V(0, 7)).dot(V(1, 0)), z.im + 7);
}
