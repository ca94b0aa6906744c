// The trigonometric functions of type T. Their file says before how an angle is taken apart: reduce (for x in radians)
// and reduceHalves (in half turns) give the number of quarter turns and what is left, an Angle; sinOf and cosOf are for
// that rest, and rounded(Angle) is it as a T. NAME(f_) is the library's name of f.
#pragma once

#include "opencl/memory.h"

INLINE T sinAt(int n, Angle r) {
  const T value = n & 1 ? cosOf(r) : sinOf(r);
  return n & 2 ? -value : value;
}
INLINE T tanAt(int n, Angle r) { return n & 1 ? -cosOf(r) / sinOf(r) : sinOf(r) / cosOf(r); }

CONST T NAME(sin_)(T x) {
  int n = 0;
  const Angle r = reduce(x, &n);
  return x == 0 ? x : sinAt(n, r);
}
CONST T NAME(cos_)(T x) {
  int n = 0;
  const Angle r = reduce(x, &n);
  return sinAt(n + 1, r);
}
CONST T NAME(tan_)(T x) {
  int n = 0;
  const Angle r = reduce(x, &n);
  return x == 0 ? x : tanAt(n, r);
}
#define SINCOS(s, space, _)                     \
  T NAME(sincos_##s)(T x, space T* cosine) {    \
    int n = 0;                                  \
    const Angle r = reduce(x, &n);              \
    *cosine = sinAt(n + 1, r);                  \
    return x == 0 ? x : sinAt(n, r);            \
  }
SPACES(SINCOS, )

CONST T NAME(sinpi_)(T x) {
  int n = 0;
  const Angle r = reduceHalves(x, &n);
  return rounded(r) == 0 && !(n & 1) ? withSign(0, x) : sinAt(n, r);  // whole numbers give zeros of their own sign
}
CONST T NAME(cospi_)(T x) {
  int n = 0;
  const Angle r = reduceHalves(x, &n);
  return rounded(r) == 0 && n & 1 ? 0 : sinAt(n + 1, r);
}
CONST T NAME(tanpi_)(T x) {
  int n = 0;
  const Angle r = reduceHalves(x, &n);
  if (rounded(r) != 0) return rounded(r) != rounded(r) ? NAN : tanAt(n, r);
  // Zero at whole numbers, infinite between them; the signs alternate.
  return n & 1 ? (n & 2 ? -INFINITY : INFINITY) : withSign(0, n & 2 ? -x : x);
}
