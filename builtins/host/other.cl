// Functions that have a fast form on other devices. On the host's processor the exact ones are as fast.
#include "opencl/opencl.h"

#define SAME(prefix, name, t, c)  \
  CONST t __##name##_##c(t x);    \
  CONST t __##prefix##_##name##_##c(t x) { return __##name##_##c(x); }
#define FAST(prefix)                                                                                              \
  SAME(prefix, cos, float, f32) SAME(prefix, exp, float, f32) SAME(prefix, exp2, float, f32)                      \
  SAME(prefix, exp10, float, f32) SAME(prefix, log, float, f32) SAME(prefix, log2, float, f32)                    \
  SAME(prefix, log10, float, f32) SAME(prefix, rsqrt, float, f32) SAME(prefix, sin, float, f32)                   \
  SAME(prefix, sqrt, float, f32) SAME(prefix, tan, float, f32)                                                    \
  CONST float __##prefix##_recip_f32(float x) { return 1 / x; }                                                   \
  CONST float __##prefix##_divide_f32(float x, float y) { return x / y; }                                         \
  CONST float __##prefix##_powr_f32(float x, float y) { return __powr_f32(x, y); }
CONST float __powr_f32(float x, float y);
FAST(half)
FAST(native)
SAME(native, rsqrt, double, f64)
SAME(native, sqrt, double, f64)
CONST double __native_recip_f64(double x) { return 1 / x; }
CONST double __native_divide_f64(double x, double y) { return x / y; }

CONST double __sqrt_f64(double x) { return __builtin_sqrt(x); }

// One rounding. Processors without such an instruction get it from the run-time functions.
CONST float __fma_f32(float x, float y, float z) { return __builtin_fmaf(x, y, z); }
CONST double __fma_f64(double x, double y, double z) { return __builtin_fma(x, y, z); }
