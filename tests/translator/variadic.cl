// Functions with any number of arguments, in the dialect that has them: lists are copied and passed on.
// RUN: %run -o '-w -Wf,--no_gcc' %s i32[3]:0 | FileCheck %s
// RUN: %run -o '-w -Wf,--no_gcc -O0' %s i32[3]:0 | FileCheck %s
// RUN: %run -o '-w -Wf,--no_gcc -O3' %s i32[3]:0 | FileCheck %s
// CHECK: i32[]:5506,49,25145
// RUN: not %run -t deverel -o '-w -Wf,--no_gcc' %s i32[3]:0 2>&1 | FileCheck --check-prefix=GPU %s
// GPU: error: function "sum": this device
// A function that nobody has declared may be one of them: processors tell it how many registers of floats it gets.
// RUN: echo 'int f(); int g(void) { return f(2.5); }' >%t && %ir --opencl=0 --march=x86-64 %t | FileCheck --check-prefix=UNKNOWN %s
// UNKNOWN: call i32 (...) {{.*}}double 2.5
#include <stdarg.h>
int total(int n, va_list list) {
  int sum = 0;
  while (n--) sum += va_arg(list, int);
  return sum;
}
int sum(int n, ...) {
  va_list all, rest;
  va_start(all, n);
  int first = va_arg(all, int);
  va_copy(rest, all);
  int result = total(n - 1, all) * 100 + va_arg(rest, int) + first * 4;
  va_end(all);
  va_end(rest);
  return result;
}
int mixed(int n, ...) {
  va_list list;
  va_start(list, n);
  int result = va_arg(list, long) + (int)va_arg(list, float);
  result += *va_arg(list, int*);
  va_end(list);
  return result;
}
struct s { int a; char b[3]; long c; };
struct t { char x; };
int objects(int n, ...) {
  va_list l, m;
  va_start(l, n);
  int r = 0;
  struct s s = va_arg(l, struct s);
  int4 v = va_arg(l, int4);
  va_copy(m, l);
  r += va_arg(l, int);
  float8 d = va_arg(l, float8);
  struct t t = va_arg(l, struct t);
  char2 c = va_arg(l, char2);
  r += va_arg(m, int) * 10;
  va_end(l); va_end(m);
  return r + s.a + s.b[2] + (int)s.c + v.x + v.w + (int)d.s7 + t.x + c.y;
}
kernel void k(global int* out) {
  int n = 40;
  out[0] = sum(10, 1, 2, 3, 4, 5, 6, 7, 8, 9, 11);
  out[1] = mixed(3, 7L, 2.5f, &n);
  struct s s = {1, {2, 3, 4}, 100};
  struct t t = {5};
  out[2] = objects(10, s, (int4)(1000, 2, 3, 4000), 3, (float8)(1, 2, 3, 4, 5, 6, 7, 20000), t, (char2)(1, 2));
}
