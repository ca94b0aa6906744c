// Samplers: words of the CLK_ bits, and which texels of an axis they choose.
#pragma once

#include "opencl/opencl.h"

enum { NORMALIZED = 1, REPEAT = 2, CLAMP_TO_EDGE = 4, CLAMP = 6, MIRRORED_REPEAT = 8, ADDRESSING = 14, LINEAR = 32 };

INLINE int within(int x, int low, int high) { return x < low ? low : x > high ? high : x; }
#define BETWEEN(T)                       \
  INLINE T between(T x, T low, T high) { \
    x = x > low ? x : low;               \
    return x < high ? x : high;          \
  }
BETWEEN(int4)
BETWEEN(float4)

// On each axis, the two texels beside a place, and what each has of it.
typedef struct {
  int4 texels[2];
  float4 shares[2];
} Axes;

// All axes at once.
INLINE Axes along(float4 s, int4 size, uint sampler) {
  const uint mode = sampler & ADDRESSING;
  const float4 n = __builtin_convertvector(size, float4);
  if (sampler & NORMALIZED) {
    if (mode == REPEAT || mode == MIRRORED_REPEAT) {
      if (mode == MIRRORED_REPEAT) s = 0.5f * __builtin_elementwise_abs(s);
      s = between(s, -0x1p23f, 0x1p23f);  // beyond are no fractions
      s -= __builtin_convertvector(__builtin_convertvector(s, int4), float4);
      s += s < 0 ? 1.0f : 0;
      if (mode == MIRRORED_REPEAT) s = 2 * (s < 1 - s ? s : 1 - s);
    }
    s *= n;
  }
  // Far outside all is alike, and an index holds it.
  s = between(s == s ? s : 0, -4, n + 4);
  const float4 place = sampler & LINEAR ? s - 0.5f : s;
  float4 low = __builtin_convertvector(__builtin_convertvector(place, int4), float4);
  low -= low > place ? 1.0f : 0;
  const float4 share = s - 0.5f - low;
  float4 high = low + 1;
  if (mode == REPEAT) {
    low += low < 0 ? n : 0;
    low -= low >= n ? n : 0;
    high -= high >= n ? n : 0;
  } else if (mode == CLAMP_TO_EDGE || mode == MIRRORED_REPEAT) {
    low = between(low, 0, n - 1);
    high = between(high, 0, n - 1);
  }
  const Axes axes = {{__builtin_convertvector(low, int4), __builtin_convertvector(high, int4)}, {1 - share, share}};
  return axes;
}
