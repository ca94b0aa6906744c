// Powers of type T from numbers in two parts. Their file says before what logTwo, expOf, powerOf and wholeness are.
// NAME(f_) is the library's name of f.
#pragma once

#include "opencl/two_parts.h"

CONST T NAME(pow_)(T x, T y) {
  if (x == 1 || y == 0) return 1;
  if (x != x || y != y) return NAN;
  const T a = size(x);
  if (!isFinite(y)) return a == 1 ? 1 : (a > 1) == (y > 0) ? INFINITY : 0;
  const int whole = x < 0 || magnitude(x) == 0 ? wholeness(y) : 2;
  if (whole == 0 && x < 0 && x > -INFINITY) return NAN;
  const T power = powerOf(logTwo(a), y);
  return whole == 1 ? withSign(power, x) : power;
}
CONST T NAME(powr_)(T x, T y) {
  if (!(x >= 0) || y != y) return NAN;
  if (y == 0) return x == 0 || x == INFINITY ? NAN : 1;
  if (!isFinite(y)) return x == 1 ? NAN : (x > 1) == (y > 0) ? INFINITY : 0;
  return powerOf(logTwo(x), y);
}
CONST T NAME(rootn_)(T x, int n) {
  if (n == 0 || x != x || (x < 0 && !(n & 1))) return NAN;
  const Two log = logTwo(size(x));
  const T quotient = log.high / n;
  const Two back = multiply(quotient, n);
  const T rest = isFinite(quotient) ? ((log.high - back.high - back.low) + log.low) / n : 0;
  const T root = expOf(quotient, rest);
  return n & 1 ? withSign(root, x) : root;
}
