/* In old C a function finds all its arguments with va_start, though no "..." says that there are more.
RUN: for l in 0 3; do %run -k test -o "-w -Wf,--opencl=0,--old_c -O$l" %s i32[3]:0; done | FileCheck %s
CHECK-COUNT-2: i32[]:6,0,7
*/
#include <stdarg.h>
sum(n) int n; { va_list v; int s = 0; va_start(v, n); while (n--) s += va_arg(v, int); va_end(v); return s; }
double mixed(n) int n; {
  va_list v; double s = 0;
  va_start(v, n);
  while (n--) s += va_arg(v, double) + va_arg(v, int);
  va_end(v);
  return s;
}
test(o) int *o; {
  o[0] = sum(3, 1, 2, 3);
  o[1] = sum(0);
  o[2] = mixed(2, 1.5, 1, 2.5, 2);
}
