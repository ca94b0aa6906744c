// Pointers and references to the parts of a complex number.
// RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0 -x vuz++ -O$l" %s i32[8]:0; done | FileCheck %s
// CHECK-COUNT-2: i32[]:4,-2,7,-2,5,2,6,44
struct Number {
  __complex__ float v;
  float &real() { return __real__ v; }
  float &imaginary() { return __imag__ v; }
};
extern "C" void test(int *o) {
  __complex__ float v;
  __real__ v = -2;
  __imag__ v = 4;
  float *imaginary = &__imag__ v, *real = &__real__ v;
  o[0] = *imaginary;
  o[1] = *real;
  *imaginary = 7;
  o[2] = __imag__ v;
  o[3] = __real__ v;
  __complex__ double d[2];
  __real__ d[1] = 2;
  __imag__ d[1] = 5;
  double &part = __imag__ d[1];
  o[4] = part++;
  o[5] = __real__ d[1];
  o[6] = __imag__ d[1];
  Number n;
  n.real() = 4;
  n.imaginary() = 4;
  o[7] = n.real() * 10 + n.imaginary();
}
