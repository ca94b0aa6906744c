// Halves, as bits: one sign bit, five of exponent, ten of mantissa. From floats and doubles in each rounding, without
// rounding twice.
//
//     1.0 = 0x3C00     65504 = 0x7BFF, the largest     2^-24 = 0x0001, the smallest     infinity = 0x7C00
#pragma once

#include "opencl/opencl.h"

enum { NEAREST, ZERO, UP, DOWN };

// The functions of common/half.cl
CONST float __half_to_f32(ushort h);
CONST ushort __half_rte_f32(float x);
CONST ushort __half_rtz_f32(float x);
CONST ushort __half_rtp_f32(float x);
CONST ushort __half_rtn_f32(float x);
CONST ushort __half_rte_f64(double x);
CONST ushort __half_rtz_f64(double x);
CONST ushort __half_rtp_f64(double x);
CONST ushort __half_rtn_f64(double x);

INLINE float fromHalf(ushort h) {
  const uint sign = (h & 0x8000) << 16, magnitude = h & 0x7FFF;
  const uint normal = (magnitude << 13) + (magnitude < 0x7C00 ? 112u << 23 : 224u << 23);
  return __value(sign | (magnitude < 0x400 ? __bits(magnitude * 0x1p-24f) : normal));
}

// T: the type; its bits: U, of which the lowest `drop` have no place in a half. `low` is 2^-14, the smallest normal
// half; `over` is 65536, the first number that has no finite half, whichever way one rounds.
#define TO_HALF(T, U, drop, low, over, infinity)                                                           \
  INLINE ushort toHalf(T x, int mode) {                                                                    \
    const U bits = __bits(x), a = bits & ~((U)1 << (sizeof(U) * 8 - 1));                                   \
    const ushort sign = bits >> (sizeof(U) * 8 - 16) & 0x8000;                                             \
    const bool away = mode == (sign ? DOWN : UP);                                                          \
    if (a > infinity) return sign | 0x7E00 | (ushort)(a >> drop) & 0x1FF;                                  \
    if (a < low) { /* a multiple of 2^-24 */                                                               \
      const T scaled = __value(a) * (T)0x1p24f;                                                            \
      const uint whole = (uint)scaled;                                                                     \
      const T rest = scaled - (T)whole;                                                                    \
      const bool up = mode == NEAREST ? rest > (T)0.5f || rest == (T)0.5f && whole & 1 : away && rest > 0; \
      return sign | (ushort)(whole + up);                                                                  \
    }                                                                                                      \
    const U last = (U)1 << drop;                                                                           \
    const U rounded = a + (mode == NEAREST ? last / 2 - 1 + (a >> drop & 1) : away ? last - 1 : 0);        \
    if (rounded >= over) return sign | (a == infinity || mode == NEAREST || away ? 0x7C00 : 0x7BFF);       \
    return sign | (ushort)((rounded >> drop) - (low >> drop) + 0x400);                                     \
  }
TO_HALF(float, uint, 13, 0x38800000u, 0x47800000u, 0x7F800000u)
TO_HALF(double, ulong, 42, 0x3F10000000000000ul, 0x40F0000000000000ul, 0x7FF0000000000000ul)
