// Stands in for the instructions of a GPU, as inexact as they are: off by one unit, sines by 2^-25 however small they
// are, divisions by two units, and roots of doubles with 26 good bits. Subnormal floats are lost.
#include <math.h>
#include <stdint.h>
#include <string.h>

// One counter per thread, so that offBy and besides can cycle through their errors without a data
// race.
static _Thread_local unsigned calls;

static float offBy(int most, float x) {
  // Zeros and subnormals become a zero of the same sign; infinities and NaN pass unchanged.
  if (!isnormal(x)) return isfinite(x) ? 0 * x : x;
  uint32_t bits;
  memcpy(&bits, &x, 4);
  // Adding to the bit pattern moves the number by that many units: most = 2 cycles through -2, -1,
  // 0, 1 and 2.
  bits += (int)(calls++ % (2 * most + 1)) - most;
  memcpy(&x, &bits, 4);
  return x;
}
// The error is absolute, so small results suffer most: 2^-25 becomes 0, 2^-25 or 2^-24.
static float besides(double x) { return (float)x + ((int)(calls++ % 3) - 1) * 0x1p-25f; }

float __zoril_sqrt_vec_f32(float x) { return offBy(1, sqrtf(x)); }
float __zoril_rsq_vec_f32(float x) { return offBy(1, 1 / sqrt(x)); }
float __zoril_exp_vec_f32(float x) { return offBy(1, exp2(x)); }
float __zoril_log_vec_f32(float x) { return offBy(1, log2(x)); }
float __zoril_sin_vec_f32(float x) { return besides(sin(x)); }
float __zoril_cos_vec_f32(float x) { return besides(cos(x)); }
float __zoril_fma_f32(float x, float y, float z) { return fmaf(x, y, z); }
double __zoril_fma_f64(double x, double y, double z) { return fma(x, y, z); }
uint32_t __zoril_have_hw_fma32(void) { return 0; }
// A divisor of 1 or -1 gives the exact quotient, and so do equal operands.
float inexact_division(float x, float y) { return fabsf(y) == 1 ? x * y : offBy(x == y ? 0 : 2, x / y); }

// Factors have 24 bits.
int32_t __zoril_imul24_i32(int32_t x, int32_t y) { return (int64_t)(int32_t)((uint32_t)x << 8) * (int32_t)((uint32_t)y << 8) >> 16; }
uint32_t __zoril_umul24_u32(uint32_t x, uint32_t y) { return (x & 0xFFFFFF) * (y & 0xFFFFFF); }
// Added as unsigned, so that an overflow wraps round instead of being undefined.
int32_t __zoril_imad24_i32(int32_t x, int32_t y, int32_t z) { return (uint32_t)__zoril_imul24_i32(x, y) + (uint32_t)z; }
uint32_t __zoril_umad24_u32(uint32_t x, uint32_t y, uint32_t z) { return __zoril_umul24_u32(x, y) + z; }

float __zoril_half_to_float_f32(uint32_t bits) {
  _Float16 half;
  memcpy(&half, &bits, 2);
  return half;
}
uint32_t __zoril_float_to_half_near_i32(float x) {
  const _Float16 half = x;
  uint32_t bits = 0;
  memcpy(&bits, &half, 2);
  return bits;
}

// Clearing the low 26 of the 52 fraction bits leaves 26 and cuts toward zero.
double __zoril_rsq_f64(double x) {
  double root = 1 / sqrt(x);
  uint64_t bits;
  memcpy(&bits, &root, 8);
  bits &= ~0ull << 26;
  memcpy(&root, &bits, 8);
  return root;
}
// The error comes in with the reciprocal, which offBy turns into zero when it is subnormal: a
// finite x divided by 2^127 gives zero.
float __zoril_div_f32(float x, float y) { return x * offBy(1, 1 / y); }
float __zoril_div_precise_f32(float x, float y) {
  const float quotient = x / y;
  return isnormal(quotient) || !isfinite(quotient) ? quotient : copysignf(0, quotient);
}
