// Functions that a processor computes for all elements of a vector at once: one text for scalars and, on hosts, for
// vectors. `u` is the unsigned type of t's size and width.
#pragma once

#include "opencl/opencl.h"

#define __BITS_BUT_SIGN(u) ((u)~0 >> 1)

#define FLOATS_PER_ELEMENT(t, u, c)                                                                    \
  CONST t __fabs_##c(t x) { return __builtin_astype(__builtin_astype(x, u) & __BITS_BUT_SIGN(u), t); } \
  CONST t __copysign_##c(t x, t y) {                                                                   \
    const u sign = __builtin_astype(y, u) & ~__BITS_BUT_SIGN(u);                                       \
    return __builtin_astype(__builtin_astype(x, u) & __BITS_BUT_SIGN(u) | sign, t);                    \
  }                                                                                                    \
  CONST t __fmax_##c(t x, t y) { return x > y || y != y ? x : y; }                                     \
  CONST t __fmin_##c(t x, t y) { return x < y || y != y ? x : y; }                                     \
  CONST t __max_##c(t x, t y) { return x < y ? y : x; }                                                \
  CONST t __min_##c(t x, t y) { return y < x ? y : x; }                                                \
  CONST t __clamp_##c(t x, t low, t high) { return __fmin_##c(__fmax_##c(x, low), high); }             \
  CONST t __mix_##c(t x, t y, t a) { return x + (y - x) * a; }                                         \
  CONST t __mad_##c(t x, t y, t z) { return x * y + z; }                                               \
  CONST t __step_##c(t edge, t x) { return x < edge ? (t)0 : (t)1; }                                   \
  CONST t __smoothstep_##c(t from, t to, t x) {                                                        \
    const t s = __clamp_##c((x - from) / (to - from), (t)0, (t)1);                                     \
    return s * s * ((t)3 - (t)2 * s);                                                                  \
  }

#define INTEGERS_PER_ELEMENT(t, c)                      \
  CONST t __max_##c(t x, t y) { return x > y ? x : y; } \
  CONST t __min_##c(t x, t y) { return x < y ? x : y; } \
  CONST t __clamp_##c(t x, t low, t high) { return x > high ? high : x < low ? low : x; }
