// Imaginary numbers of C99 have their own type. What is real leaves nothing in them.
// RUN: %run -k test -o "-w -Wf,--opencl=0,--c99,--no_gcc" %s f32[6]:0 | FileCheck %s
// CHECK: f32[]:6,-12,0,3,0,-4
void test(float *out) {
  _Imaginary float i = 3 * __I__, j = i;
  i *= 2; out[0] = *(float *)&i;
  out[1] = i * 2 * __I__;
  i /= j; out[1] -= i * 1; out[2] = *(float *)&i;
  j = 3 + 3 * __I__; out[3] = *(float *)&j;
  j *= 1 + __I__; out[4] = j * 0; out[5] = j * __I__ - 1;
}
