// What GPUs have instructions for: roots, quick approximations, and one rounding for a product and a sum. Where a
// result must be exact, integers do the last step.
#include "opencl/memory.h"

CONST float __zoril_sqrt_vec_f32(float x);
CONST float __zoril_rsq_vec_f32(float x);
CONST float __zoril_exp_vec_f32(float x);  // 2^x
CONST float __zoril_log_vec_f32(float x);  // log2 x
CONST float __zoril_sin_vec_f32(float x);
CONST float __zoril_cos_vec_f32(float x);
CONST float __zoril_fma_f32(float x, float y, float z);
CONST double __zoril_fma_f64(double x, double y, double z);
CONST double __zoril_rsq_f64(double x);  // 26 good bits
CONST float __zoril_div_precise_f32(float x, float y);
CONST float __zoril_div_f32(float x, float y);  // 0 for divisors from 2^126 on
CONST uint __zoril_have_hw_fma32(void);
CONST float __ldexp_f32(float x, int n);

CONST float __sqrt_f32(float x) { return __zoril_sqrt_vec_f32(x); }
CONST float __rsqrt_f32(float x) { return __zoril_rsq_vec_f32(x); }

// ---- One instruction each
#define ROUND(name)                                                       \
  CONST float __##name##_f32(float x) { return __builtin_##name##f(x); }  \
  CONST double __##name##_f64(double x) { return __builtin_##name(x); }
ROUND(floor) ROUND(ceil) ROUND(trunc) ROUND(rint)

// The largest number below 1 is as much as x - floor(x) may round up to.
#define SPLITS(s, space, t, c, sign, infinity, below1)                    \
  t __fract_##s##c(t x, space t* whole) {                                       \
    const t floor = __floor_##c(x), rest = x - floor;                           \
    *whole = floor;                                                             \
    if (x == 0 || (__bits(x) & ~sign) == infinity) return __value(__bits(x) & sign); \
    return rest > below1 ? below1 : rest;                                       \
  }                                                                             \
  t __modf_##s##c(t x, space t* whole) {                                        \
    const t cut = __trunc_##c(x);                                               \
    *whole = cut;                                                               \
    const t rest = (__bits(x) & ~sign) == infinity ? 0 : x - cut;               \
    return __value(__bits(rest) & ~sign | __bits(x) & sign);                    \
  }
SPACES(SPLITS, float, f32, 0x80000000u, 0x7F800000u, 0x1.fffffep-1f)
SPACES(SPLITS, double, f64, 0x8000000000000000ul, 0x7FF0000000000000ul, 0x1.fffffffffffffp-1)

CONST float __fmin_f32(float x, float y) { return __builtin_fminf(x, y); }
CONST float __fmax_f32(float x, float y) { return __builtin_fmaxf(x, y); }
CONST double __fmin_f64(double x, double y) { return __builtin_fmin(x, y); }
CONST double __fmax_f64(double x, double y) { return __builtin_fmax(x, y); }

CONST int __zoril_imul24_i32(int x, int y);
CONST int __zoril_imad24_i32(int x, int y, int z);
CONST uint __zoril_umul24_u32(uint x, uint y);
CONST uint __zoril_umad24_u32(uint x, uint y, uint z);
CONST int __mul24_i32(int x, int y) { return __zoril_imul24_i32(x, y); }
CONST int __mad24_i32(int x, int y, int z) { return __zoril_imad24_i32(x, y, z); }
CONST uint __mul24_u32(uint x, uint y) { return __zoril_umul24_u32(x, y); }
CONST uint __mad24_u32(uint x, uint y, uint z) { return __zoril_umad24_u32(x, y, z); }

CONST float __zoril_half_to_float_f32(uint h);
CONST uint __zoril_float_to_half_near_i32(float x);
CONST float __half_to_f32(ushort h) { return __zoril_half_to_float_f32(h); }
CONST ushort __half_rte_f32(float x) { return __zoril_float_to_half_near_i32(x); }

// ---- Approximations. The half_ functions have 11 good bits, the native_ ones what the instruction gives.
#define SAME(prefix, name)         \
  CONST float __##name##_f32(float x); \
  CONST float __##prefix##_##name##_f32(float x) { return __##name##_f32(x); }
SAME(half, sin)
SAME(half, cos)
SAME(half, tan)
CONST float __native_sin_f32(float x) { return __zoril_sin_vec_f32(x); }
CONST float __native_cos_f32(float x) { return __zoril_cos_vec_f32(x); }
CONST float __native_tan_f32(float x) { return __zoril_div_f32(__zoril_sin_vec_f32(x), __zoril_cos_vec_f32(x)); }
CONST float __half_recip_f32(float x) { return 1 / x; }
CONST float __half_divide_f32(float x, float y) { return x / y; }
CONST float __native_recip_f32(float x) { return __zoril_div_f32(1, x); }
CONST float __native_divide_f32(float x, float y) { return __zoril_div_f32(x, y); }

#define QUICK(prefix)                                                                                       \
  CONST float __##prefix##_exp_f32(float x) { return __zoril_exp_vec_f32(x * 0x1.715476p+0f); }             \
  CONST float __##prefix##_exp2_f32(float x) { return __zoril_exp_vec_f32(x); }                             \
  CONST float __##prefix##_exp10_f32(float x) { return __zoril_exp_vec_f32(x * 0x1.a934fp+1f); }            \
  CONST float __##prefix##_log_f32(float x) { return __zoril_log_vec_f32(x) * 0x1.62e43p-1f; }              \
  CONST float __##prefix##_log2_f32(float x) { return __zoril_log_vec_f32(x); }                             \
  CONST float __##prefix##_log10_f32(float x) { return __zoril_log_vec_f32(x) * 0x1.344136p-2f; }           \
  CONST float __##prefix##_powr_f32(float x, float y) { return __zoril_exp_vec_f32(y * __zoril_log_vec_f32(x)); } \
  CONST float __##prefix##_sqrt_f32(float x) { return __zoril_sqrt_vec_f32(x); }                            \
  CONST float __##prefix##_rsqrt_f32(float x) { return __zoril_rsq_vec_f32(x); }
QUICK(half)
QUICK(native)

// ---- Doubles

// g goes to the root of x, h to half its reciprocal, negative. What is missing at the end is less than a digit, and
// rounded once.
#define REFINE(T, fma, half)                    \
  {                                             \
    const T error = fma(h, g, half);            \
    g = fma(g, error, g), h = fma(h, error, h); \
  }
CONST double __sqrt_f64(double x) {
  if (!(x > 0 && x < __value(0x7FF0000000000000ul))) return x == 0 || x > 0 ? x : __value(0x7FF8000000000000ul);
  const bool small = x < 0x1p-767;
  x = small ? x * 0x1p256 : x;
  const double r = __zoril_rsq_f64(x);
  double g = x * r, h = -0.5 * r;
  REFINE(double, __zoril_fma_f64, 0.5)
  REFINE(double, __zoril_fma_f64, 0.5)
  const double root = __zoril_fma_f64(__zoril_fma_f64(g, g, -x), h, g);
  return small ? root * 0x1p-128 : root;
}
CONST double __native_sqrt_f64(double x) { return __sqrt_f64(x); }
CONST double __native_rsqrt_f64(double x) { return 1 / __sqrt_f64(x); }
CONST double __native_recip_f64(double x) { return 1 / x; }
CONST double __native_divide_f64(double x, double y) { return x / y; }

// ---- Floats rounded once

// x * 2^e, to the nearest float or the even one; `rest` tells that there were bits behind those of x.
INLINE float roundOnce(ulong x, bool rest, int e) {
  const int highest = e + 63 - (int)__builtin_clzl(x | 1), unit = highest < -126 ? -149 : highest - 23;
  const int drop = unit - e;
  if (drop <= 0) return __ldexp_f32((float)(uint)(x << -drop), unit);
  const ulong kept = drop > 63 ? 0 : x >> drop, lost = drop > 63 ? 0 : x << (64 - drop), middle = 1ul << 63;
  const bool up = lost > middle || lost == middle && (rest || kept & 1);
  return __ldexp_f32((float)(uint)(kept + up), unit);
}

typedef struct {
  uint mantissa;  // 24 bits; or 0
  int exponent;   // of its lowest one
} Parts;
INLINE Parts split(float x) {
  const uint m = __bits(x) & 0x7FFFFFFF;
  if (m >= 0x00800000) return (Parts){m & 0x007FFFFF | 0x00800000, (int)(m >> 23) - 150};
  const int up = m ? __builtin_clz(m) - 8 : 0;
  return (Parts){m << up, -149 - up};
}
INLINE bool isOrdinary(float x) { return x != 0 && (__bits(x) & 0x7FFFFFFF) < 0x7F800000; }
INLINE float signedBy(float size, uint sign) { return __value(__bits(size) | sign & 0x80000000); }

CONST float __fma_f32(float x, float y, float z) {
  if (__zoril_have_hw_fma32()) return __zoril_fma_f32(x, y, z);
  if (z == 0 && x != 0 && y != 0) return x * y;
  if (!isOrdinary(x) || !isOrdinary(y) || !isOrdinary(z)) return x * 0 == 0 && y * 0 == 0 && z * 0 != 0 ? z : x * y + z;
  const Parts a = split(x), b = split(y), c = split(z);
  // The larger one begins at bit 61, the other is moved to it.
  ulong product = (ulong)a.mantissa * b.mantissa << 14, sum = (ulong)c.mantissa << 38;
  int e = a.exponent + b.exponent - 14, apart = e - (c.exponent - 38);
  uint sign = __bits(x) ^ __bits(y), otherSign = __bits(z);
  if (apart < 0 || (apart == 0 && product < sum)) {
    const ulong swap = product;
    product = sum, sum = swap, e -= apart, apart = -apart;
    const uint swapped = sign;
    sign = otherSign, otherSign = swapped;
  }
  bool rest = apart > 63 ? true : (sum & (1ul << apart) - 1) != 0;
  sum = apart > 63 ? 0 : sum >> apart;
  if ((sign ^ otherSign) >> 31) {
    if (product < sum) return signedBy(roundOnce(sum - product, false, e), otherSign);
    product -= sum + rest;
  } else {
    product += sum;
  }
  return product || rest ? signedBy(roundOnce(product, rest, e), sign) : 0;
}
CONST double __fma_f64(double x, double y, double z) { return __zoril_fma_f64(x, y, z); }

CONST float __precise_fp32_div_f32(float x, float y) { return __zoril_div_precise_f32(x, y); }
CONST float __precise_fp32_sqrt_f32(float x) {
  if (!isOrdinary(x) || x < 0) return __zoril_sqrt_vec_f32(x);
  const bool small = x < 0x1p-60f;  // no step may end at a subnormal number
  x = small ? x * 0x1p64f : x;
  const float r = __zoril_rsq_vec_f32(x);
  float g = x * r, h = -0.5f * r;
  REFINE(float, __zoril_fma_f32, 0.5f)
  const float root = __zoril_fma_f32(__zoril_fma_f32(g, g, -x), h, g);
  return small ? root * 0x1p-32f : root;
}
#define EACH(w, x) float##w r; _Pragma("unroll") for (int i = 0; i < w; ++i) r[i] = x; return r;
#define PRECISE(w, _)                                                                                        \
  CONST float##w __precise_fp32_div_##w##f32(float##w x, float##w y) { EACH(w, __precise_fp32_div_f32(x[i], y[i])) } \
  CONST float##w __precise_fp32_sqrt_##w##f32(float##w x) { EACH(w, __precise_fp32_sqrt_f32(x[i])) }
PRECISE(2, ) PRECISE(3, ) PRECISE(4, ) PRECISE(8, ) PRECISE(16, )
