// Functions with any number of arguments, in the dialect that has them: lists are copied and passed on.
// RUN: %run -o '-w -Wf,--no_gcc' %s i32[2]:0 | FileCheck %s
// RUN: %run -o '-w -Wf,--no_gcc -O3' %s i32[2]:0 | FileCheck %s
// CHECK: i32[]:5506,49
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
kernel void k(global int* out) {
  int n = 40;
  out[0] = sum(10, 1, 2, 3, 4, 5, 6, 7, 8, 9, 11);
  out[1] = mixed(3, 7L, 2.5f, &n);
}
