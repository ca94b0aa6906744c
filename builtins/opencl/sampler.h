// Samplers: words of the CLK_ bits, and which texels of an axis they choose.
#pragma once

#include "opencl/opencl.h"

enum { NORMALIZED = 1, REPEAT = 2, CLAMP_TO_EDGE = 4, CLAMP = 6, MIRRORED_REPEAT = 8, ADDRESSING = 14, LINEAR = 32 };

float __floor_f32(float x);
float __rint_f32(float x);
INLINE ptrdiff_t within(ptrdiff_t x, ptrdiff_t low, ptrdiff_t high) { return x < low ? low : x > high ? high : x; }

typedef struct {
  ptrdiff_t low, high;  // the two texels
  float weight;         // of the upper one
} Axis;

INLINE Axis along(float s, size_t size, uint sampler) {
  const uint mode = sampler & ADDRESSING;
  const float n = size;
  float u = s;
  if (sampler & NORMALIZED) {
    if (mode == REPEAT) s -= __floor_f32(s);
    if (mode == MIRRORED_REPEAT) {
      s -= 2 * __rint_f32(0.5f * s);
      s = s < 0 ? -s : s;
    }
    u = s * n;
  }
  // Far outside all is alike, and an index holds it.
  u = u == u ? (u < -4 ? -4 : u > n + 4 ? n + 4 : u) : 0;
  const float start = sampler & LINEAR ? __floor_f32(u - 0.5f) : __floor_f32(u);
  Axis a = {(ptrdiff_t)start, (ptrdiff_t)start + 1, u - 0.5f - start};
  if (mode == REPEAT) {
    if (a.low < 0) a.low += size;
    if (a.low >= (ptrdiff_t)size) a.low -= size;
    if (a.high >= (ptrdiff_t)size) a.high -= size;
  } else if (mode == CLAMP_TO_EDGE || mode == MIRRORED_REPEAT) {
    a.low = within(a.low, 0, size - 1);
    a.high = within(a.high, 0, size - 1);
  }
  return a;
}
