// Halves as floats and doubles, and these as halves in each rounding.
#include "opencl/half.h"

CONST float __half_to_f32(ushort h) { return fromHalf(h); }

#define ROUNDING(suffix, mode)                                                  \
  CONST ushort __half##suffix##_f32(float x) { return toHalf(x, mode); }        \
  CONST ushort __half##suffix##_f64(double x) { return toHalf(x, mode); }
ROUNDING(_rte, NEAREST)
ROUNDING(_rtz, ZERO)
ROUNDING(_rtp, UP)
ROUNDING(_rtn, DOWN)
