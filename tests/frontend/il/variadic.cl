// RUN: %fe --il --no_gcc %s | FileCheck %s
#include <stdarg.h>

int sum(int count, ...) {
  va_list list;
  int result = 0;
  // CHECK: expr (list va_start count)
  va_start(list, count);
  while (count--)
    // CHECK: expr (result += (va_arg list))
    result += va_arg(list, int);
  // CHECK: expr (va_end list)
  va_end(list);
  return result;
}
