// Complex numbers of GNU C.
// RUN: %run -g 1 %s f32[26]:0 f32:3 i32:2 | FileCheck %s
// CHECK: f32[]:-5,10,4,6,2.2,-0.4,5,4,-1,-2,1,-2,4,6,0,1,1,0,3,9,2,2,4,-4,-6,2
typedef float _Complex complex;
constant complex twice = 2;
struct number { char tag; complex value; };

complex make(float real, float imaginary) {
  complex result;
  __real result = real;
  __imag result = imaginary;
  return result;
}
kernel void k(global float *p, float x, int i) {
  complex a = make(1, 2), b = make(x, 4), c;
  global float *out = p;
#define PUT(value) (c = (value), *out++ = __real c, *out++ = __imag c)
  PUT(a * b);
  PUT(a + b);
  PUT(b / a);
  PUT(a * 2 + x);
  PUT(-a);
  PUT(~a);
  c = b; c += a++; c++; --c; *out++ = __real c; *out++ = __imag c;
  *out++ = a == b; *out++ = a != b; *out++ = a && !(a == b); *out++ = !a;
  struct number s = {1, 3}; __imag s.value = 9;
  PUT(s.value);
  PUT(i ? twice + make(0, i) : a);
  b -= i; b /= 1; b += 3;
  *out++ = (int)b; *out++ = -__imag b;
  __typeof(3.0fi) z = 2;
  *out++ = __imag 3.0fi * -__real z; *out++ = __real z;
}
