// Functions of floats on the host's processor: computed in double, where an approximation with 30 good bits leaves the
// one rounding at the end. So few cases need care: what over- or underflows a float is an ordinary double.
//
// Polynomials are the best of their degree on their interval; their relative error stands beside them.
#include "opencl/memory.h"
#define T float
#define NAME(name) __##name##f32

#define PI 0x1.921fb54442d18p+1
#define LN2 0x1.62e42fefa39efp-1

INLINE uint magnitude(float x) { return __bits(x) & 0x7FFFFFFF; }
INLINE float withSign(float x, float sign) { return __value(__bits(x) & 0x7FFFFFFF | __bits(sign) & 0x80000000); }
INLINE double withSignOf(double x, float sign) { return __value(__bits(x) | (ulong)(__bits(sign) & 0x80000000) << 32); }

#define INFINITY __value(0x7F800000u)
#define NAN __value(0x7FC00000u)

// ---- Exponentials

// The whole number nearest to x, which it leaves without it. Good for |x| < 2^31.
INLINE int splitWhole(double* x) {
  const double shifted = *x + 0x1.8p52;  // the last bits of the sum count ones
  *x -= shifted - 0x1.8p52;
  return (int)__bits(shifted);
}

INLINE double powerOf2(int n) { return __value((ulong)(n + 1023) << 52); }

// 2^r - 1 for |r| <= 1/2: 2^-32
INLINE double exp2Minus1(double r) {
  const double s = r * r;
  const double low =
      (0x1.62e42fefd32c2p-1 + 0x1.ebfbe045300dp-3 * r) + s * (0x1.c6b08cb16834ap-5 + 0x1.3b2a1c3666ce3p-7 * r);
  return r * (low + s * s * ((0x1.5d88bdb12b329p-10 + 0x1.443f620076d32p-13 * r) + s * 0x1.ffcbdd8e1778ep-17));
}

INLINE bool isBelow(double x, double limit) { return (__bits(x) & 0x7FFFFFFFFFFFFFFF) < __bits(limit); }

// The bits of 2^(i/32), less those of i/32 in the exponent: k/32 is added there.
static __constant ulong kExp2[32] = {0x3FF0000000000000, 0x3FEFD9B0D3158574, 0x3FEFB5586CF9890F, 0x3FEF9301D0125B51,
                                     0x3FEF72B83C7D517B, 0x3FEF54873168B9AA, 0x3FEF387A6E756238, 0x3FEF1E9DF51FDEE1,
                                     0x3FEF06FE0A31B715, 0x3FEEF1A7373AA9CB, 0x3FEEDEA64C123422, 0x3FEECE086061892D,
                                     0x3FEEBFDAD5362A27, 0x3FEEB42B569D4F82, 0x3FEEAB07DD485429, 0x3FEEA47EB03A5585,
                                     0x3FEEA09E667F3BCD, 0x3FEE9F75E8EC5F74, 0x3FEEA11473EB0187, 0x3FEEA589994CCE13,
                                     0x3FEEACE5422AA0DB, 0x3FEEB737B0CDC5E5, 0x3FEEC49182A3F090, 0x3FEED503B23E255D,
                                     0x3FEEE89F995AD3AD, 0x3FEEFF76F2FB5E47, 0x3FEF199BDD85529C, 0x3FEF3720DCEF9069,
                                     0x3FEF5818DCFBA487, 0x3FEF7C97337B9B5F, 0x3FEFA4AFA2A490DA, 0x3FEFD0765B6E4540};

// 2^x = 2^(k/32) * 2^r with |r| <= 1/64: 2^-32. What a float can't hold any more may be infinity or 0.
INLINE double exp2Of(double x) {
  if (!isBelow(x, 1000)) return x > 0 ? INFINITY : x < 0 ? 0 : x;
  const double shifted = x + 0x1.8p47, r = x - (shifted - 0x1.8p47);  // the last bits of the sum count 1/32
  const ulong k = __bits(shifted);
  const double power = __value(kExp2[k & 31] + (k << 47));
  return power + power * r * ((0x1.62e42fefe7d1ap-1 + r * 0x1.ebfcd11877639p-3) + r * r * 0x1.c6b08d7040e3fp-5);
}

// e^x - 1, as good for the smallest x.
INLINE double expMinus1(double x) {
  x *= 1 / LN2;
  if (!isBelow(x, 1000)) return x > 0 ? INFINITY : x < 0 ? -1 : x;
  const int n = splitWhole(&x);
  const double scale = powerOf2(n);
  return (scale - 1) + scale * exp2Minus1(x);
}

CONST float __exp_f32(float x) { return exp2Of(x * (1 / LN2)); }
CONST float __exp2_f32(float x) { return exp2Of(x); }
CONST float __exp10_f32(float x) { return exp2Of(x * 0x1.a934f0979a371p+1); }
CONST float __expm1_f32(float x) { return magnitude(x) < 0x33000000 ? x : (float)expMinus1(x); }

// ---- Logarithms
//
// x = 2^k * z with z from 0.6875 to 1.375, in one of 64 intervals. Each has a c near its middle, and
// log x = k + log c + log(1 + r) with a small r = z/c - 1. Beside 1, c is 1: what is close to 0 stays exact.

static __constant struct {
  double inverse, log;  // 1/c and log2 c
} kLog[64] = {
    {0x1.724287f46debcp0, -0x1.1096015dee4dap-1}, {0x1.6e1f76b4337c7p0, -0x1.08494c66b8ef0p-1},
    {0x1.6a13cd1537290p0, -0x1.0014332be0032p-1}, {0x1.661ec6a5122f9p0, -0x1.efec61b011f85p-2},
    {0x1.623fa77016240p0, -0x1.dfdd89d586e2cp-2}, {0x1.5e75bb8d015e7p0, -0x1.cffae611ad12ap-2},
    {0x1.5ac056b015ac0p0, -0x1.c043859e2fdb2p-2}, {0x1.571ed3c506b3ap0, -0x1.b0b67f4f46812p-2},
    {0x1.5390948f40febp0, -0x1.a152f142981b5p-2}, {0x1.5015015015015p0, -0x1.921800924dd3bp-2},
    {0x1.4cab88725af6ep0, -0x1.8304d90c11fd1p-2}, {0x1.49539e3b2d067p0, -0x1.7418acebbf18fp-2},
    {0x1.460cbc7f5cf9ap0, -0x1.6552b49986277p-2}, {0x1.42d6625d51f87p0, -0x1.56b22e6b578e5p-2},
    {0x1.3fb013fb013fbp0, -0x1.48365e695d797p-2}, {0x1.3c995a47babe7p0, -0x1.39de8e1559f6ep-2},
    {0x1.3991c2c187f63p0, -0x1.2baa0c34be1ebp-2}, {0x1.3698df3de0748p0, -0x1.1d982c9d5270ap-2},
    {0x1.33ae45b57bcb2p0, -0x1.0fa848044b352p-2}, {0x1.30d190130d190p0, -0x1.01d9bbcfa61d4p-2},
    {0x1.2e025c04b8097p0, -0x1.e857d3d361368p-3}, {0x1.2b404ad012b40p0, -0x1.cd3c712d31106p-3},
    {0x1.288b01288b013p0, -0x1.b2602497d534ap-3}, {0x1.25e22708092f1p0, -0x1.97c1cb13c7ec0p-3},
    {0x1.23456789abcdfp0, -0x1.7d60496cfbb4cp-3}, {0x1.20b470c67c0d9p0, -0x1.633a8bf437ce6p-3},
    {0x1.1e2ef3b3fb874p0, -0x1.494f863b8df32p-3}, {0x1.1bb4a4046ed29p0, -0x1.2f9e32d5bfdd1p-3},
    {0x1.19453808ca29cp0, -0x1.162593186da70p-3}, {0x1.16e0689427379p0, -0x1.f9c95dc1d1167p-4},
    {0x1.1485f0e0acd3bp0, -0x1.c7b528b70f1bcp-4}, {0x1.12358e75d3033p0, -0x1.960caf9abb7c1p-4},
    {0x1.0fef010fef011p0, -0x1.64ce26c067157p-4}, {0x1.0db20a88f4696p0, -0x1.33f7cde14cf63p-4},
    {0x1.0b7e6ec259dc8p0, -0x1.0387efbca86a7p-4}, {0x1.0953f39010954p0, -0x1.a6f9c377dd31dp-5},
    {0x1.073260a47f7c6p0, -0x1.47aa07357703cp-5}, {0x1.05197f7d73404p0, -0x1.d23afc49139f1p-6},
    {0x1.03091b51f5e1ap0, -0x1.16a21e20a0a29p-6}, {1, 0},
    {1, 0}, {0x1.f44659e4a4271p-1, 0x1.11cd1d513341bp-5},
    {0x1.ecc07b301ecc0p-1, 0x1.c4dfab90aab6ap-5}, {0x1.e573ac901e574p-1, 0x1.3aa2fdd27f1bfp-4},
    {0x1.de5d6e3f8868ap-1, 0x1.918a16e46335ep-4}, {0x1.d77b654b82c34p-1, 0x1.e72ec117fa5adp-4},
    {0x1.d0cb58f6ec074p-1, 0x1.1dcd197552b7dp-3}, {0x1.ca4b3055ee191p-1, 0x1.476a9f983f74dp-3},
    {0x1.c3f8f01c3f8f0p-1, 0x1.70742d4ef0280p-3}, {0x1.bdd2b899406f7p-1, 0x1.98edd077e70e1p-3},
    {0x1.b7d6c3dda338bp-1, 0x1.c0db6cdd94defp-3}, {0x1.b2036406c80d9p-1, 0x1.e840be74e6a4dp-3},
    {0x1.ac5701ac5701bp-1, 0x1.0790adbb03009p-2}, {0x1.a6d01a6d01a6dp-1, 0x1.1ac05b291f070p-2},
    {0x1.a16d3f97a4b02p-1, 0x1.2db10fc4d9aaep-2}, {0x1.9c2d14ee4a102p-1, 0x1.406463b1b0448p-2},
    {0x1.970e4f80cb872p-1, 0x1.52dbdfc4c96b5p-2}, {0x1.920fb49d0e229p-1, 0x1.6518fe4677ba6p-2},
    {0x1.8d3018d3018d3p-1, 0x1.771d2ba7efb3cp-2}, {0x1.886e5f0abb04ap-1, 0x1.88e9c72e0b224p-2},
    {0x1.83c977ab2beddp-1, 0x1.9a802391e2330p-2}, {0x1.7f405fd017f40p-1, 0x1.abe18797f1f4ap-2},
    {0x1.7ad2208e0ecc3p-1, 0x1.bd0f2e9e79032p-2}, {0x1.767dce434a9b1p-1, 0x1.ce0a4923a587dp-2}};

// log2 x for a positive x that is neither infinite nor too small to be a normal double: 2^-30
INLINE double log2OfNormal(double x) {
  const ulong offset = __bits(x) - 0x3FE6000000000000ul;  // 0.6875
  const uint i = offset >> 46 & 63;
  const double z = __value(__bits(x) - (offset & 0xFFF0000000000000ul));
  const double r = z * kLog[i].inverse - 1;
  const double p =
      (0x1.7154764e7ec76p0 - r * 0x1.71547d51636ap-1) + r * r * (0x1.ec7c7b3883da3p-2 - r * 0x1.6ee99b0b4ffafp-2);
  return ((int)((long)offset >> 52) + kLog[i].log) + r * p;
}

// log2 x; of 0, -infinity; of less, NaN.
INLINE double log2Of(float x) {
  if (__bits(x) - 1 < 0x7F7FFFFF) return log2OfNormal(x);
  return x == 0 ? -INFINITY : x == INFINITY ? INFINITY : NAN;
}

INLINE double logOfNormal(double x) { return log2OfNormal(x) * LN2; }

// log(1 + x) for x > -1
INLINE double log1pOf(double x) {
  return x < 0x1p-13 && x > -0x1p-13 ? x - x * x * (0.5 - x * (1 / 3.0)) : logOfNormal(1 + x);
}

CONST float __log_f32(float x) { return log2Of(x) * LN2; }
CONST float __log2_f32(float x) { return log2Of(x); }
CONST float __log10_f32(float x) { return log2Of(x) * 0x1.34413509f79ffp-2; }
CONST float __log1p_f32(float x) {
  if (x > -1 && x < INFINITY) return x == 0 ? x : (float)log1pOf(x);
  return x == -1 ? -INFINITY : x == INFINITY ? x : NAN;
}

// ---- Powers

// 0: y is no whole number, 1: odd, 2: even.
INLINE int wholeness(float y) {
  const uint m = magnitude(y);
  if (m < 0x3F800000) return m == 0 ? 2 : 0;
  if (m >= 0x4B800000) return 2;
  const uint drop = 150 - (m >> 23);
  const uint mantissa = m | 0x00800000;
  return mantissa & (1u << drop) - 1 ? 0 : mantissa >> drop & 1 ? 1 : 2;
}

CONST float __pow_f32(float x, float y) {
  if (__bits(x) - 0x00800000 < 0x7F000000 && magnitude(y) - 1 < 0x7F7FFFFF) return exp2Of(y * log2OfNormal(x));
  if (x == 1 || y == 0) return 1;
  if (x != x || y != y) return NAN;
  const int whole = wholeness(y);
  const float a = __value(magnitude(x));
  if (magnitude(y) == 0x7F800000) return a == 1 ? 1 : (a > 1) == (y > 0) ? INFINITY : 0;
  if (x < 0 && x > -INFINITY && whole == 0) return NAN;
  const float power = exp2Of(y * log2Of(a));
  return whole == 1 ? withSign(power, x) : power;
}

CONST float __powr_f32(float x, float y) {
  if (__bits(x) - 0x00800000 < 0x7F000000 && magnitude(y) - 1 < 0x7F7FFFFF) return exp2Of(y * log2OfNormal(x));
  // What would be a product of 0 and infinity has no value here.
  if (!(x >= 0) || y != y) return NAN;
  if (y == 0) return x == 0 || x == INFINITY ? NAN : 1;
  if (magnitude(y) == 0x7F800000) return x == 1 ? NAN : (x > 1) == (y > 0) ? INFINITY : 0;
  return exp2Of(y * log2Of(x));
}

CONST float __pown_f32(float x, int n) {
  if (n == 0) return 1;
  const float power = exp2Of(n * log2Of(__value(magnitude(x))));
  return n & 1 ? withSign(power, x) : power;
}

CONST float __rootn_f32(float x, int n) {
  if (n == 0 || (x < 0 && !(n & 1))) return NAN;
  const float root = exp2Of(log2Of(__value(magnitude(x))) / n);
  return n & 1 ? withSign(root, x) : root;
}

CONST float __sqrt_f32(float x) { return __builtin_sqrtf(x); }
CONST float __rsqrt_f32(float x) { return 1 / __builtin_sqrtf(x); }
CONST float __hypot_f32(float x, float y) {
  if (magnitude(x) == 0x7F800000 || magnitude(y) == 0x7F800000) return INFINITY;
  return __builtin_sqrt((double)x * x + (double)y * y);
}

CONST float __cbrt_f32(float x) {
  if (x == 0 || magnitude(x) >= 0x7F800000) return x;
  const double a = __value(magnitude(x));
  double root = __value(__bits(a) / 3 + 0x2A9F7893782DA1CEul);  // a third of the exponent: 4 good bits
  for (int i = 0; i < 2; ++i) {                                 // each step triples them
    const double cube = root * root * root;
    root *= (cube + 2 * a) / (2 * cube + a);
  }
  return withSignOf(root, x);
}

// ---- Trigonometric functions
//
// x is taken to the nearest quarter of a turn: x = n * pi/2 + r with |r| <= pi/4.

// 2/pi in units of 2^-32, 2^-64 ...
static __constant uint kTwoOverPi[8] = {0,          0xA2F9836E, 0x4E441529, 0xFC2757D1,
                                        0xF534DDC0, 0xDB629599, 0x3C439041, 0xFE5163AB};

// For large x only the bits of x * 2/pi just above and behind the point count. x is m * 2^e with m of 24 bits, so
// they come from m times the 96 bits of 2/pi that begin with the one worth 2^(1-e).
static __attribute__((noinline)) double reduceLarge(float x, int* n) {
  const int e = (magnitude(x) >> 23) - 150, first = e + 30;  // counted from the table's start
  const ulong m = __bits(x) & 0x007FFFFF | 0x00800000;
  __constant const uint* w = kTwoOverPi + first / 32;
  const int shift = first % 32;
  const uint a = ((ulong)w[0] << 32 | w[1]) << shift >> 32, b = ((ulong)w[1] << 32 | w[2]) << shift >> 32,
             c = ((ulong)w[2] << 32 | w[3]) << shift >> 32;
  const ulong turns = (m * a << 32) + m * b + (m * c >> 32);  // in units of 2^-64
  const ulong quarter = (turns + (1ul << 61)) >> 62;
  *n = x < 0 ? -(int)quarter : (int)quarter;
  const double r = (double)(long)(turns - (quarter << 62)) * (PI / 0x1p63);
  return x < 0 ? -r : r;
}

INLINE double reduce(float x, int* n) {
  if (magnitude(x) >= 0x49000000) {  // 2^19
    if (magnitude(x) >= 0x7F800000) return NAN;
    return reduceLarge(x, n);
  }
  const double shifted = x * (2 / PI) + 0x1.8p52, quarters = shifted - 0x1.8p52;  // the last bits of the sum count ones
  *n = (int)__bits(shifted);
  return (x - quarters * 0x1.921fb544p+0) - quarters * 0x1.0b4611a626331p-34;  // the first product is exact
}

// For |r| <= pi/4: 2^-37 and 2^-33
INLINE double sinOf(double r) {
  const double s = r * r;
  return r + r * s *
                 ((-0x1.5555554c2bb98p-3 + s * 0x1.11110843ff13bp-7) +
                  s * s * (-0x1.a00f65ceb9aeep-13 + s * 0x1.6cccbdddcbb6bp-19));
}
INLINE double cosOf(double r) {
  const double s = r * r;
  return 1 + s * ((-0x1.ffffffc9d8617p-2 + s * 0x1.55553c05e79ebp-5) +
                  s * s * (-0x1.6c07cc1129ad9p-10 + s * 0x1.990f0afed4d39p-16));
}

// x is taken to the nearest half, which is exact.
INLINE double reduceHalves(float x, int* n) {
  if (magnitude(x) >= 0x4B800000) return x - x;  // a whole, even number; infinity has no value
  double twice = 2.0 * x;
  *n = splitWhole(&twice);
  return twice * (PI / 2);
}

typedef double Angle;
INLINE double rounded(Angle angle) { return angle; }
#include "opencl/trigonometry.h"

// ---- Inverse trigonometric functions: all are the angle of a point.

// For |q| <= 1: 2^-33
INLINE double atanOf(double q) {
  const double s = q * q, s2 = s * s, s4 = s2 * s2;
  const double low =
      (-0x1.5555547de7441p-2 + s * 0x1.99993507e8fcp-3) + s2 * (-0x1.248a017bae9c2p-3 + s * 0x1.c66bbace13dcep-4);
  const double middle =
      (-0x1.6fffa341d323cp-4 + s * 0x1.2938581edff2cp-4) + s2 * (-0x1.be22ada2eed3ap-5 + s * 0x1.19e35a7b04454p-5);
  const double high = (-0x1.0a438ea9c152fp-6 + s * 0x1.418d3046c48e3p-8) + s2 * -0x1.6c103991bf625p-11;
  return q + q * s * (low + s4 * (middle + s4 * high));
}

// Of (x, y) with y >= 0: from 0 to pi.
INLINE double angleOf(double y, double x) {
  const double a = x < 0 ? -x : x;
  const bool steep = y > a;
  const double angle = atanOf(steep ? a / y : y / a);
  const double first = steep ? PI / 2 - angle : angle;
  return x < 0 ? PI - first : first;
}

INLINE double atan2Of(float y, float x) {
  if (x != x || y != y) return NAN;
  double angle;
  if (y == 0)
    angle = __bits(x) >> 31 ? PI : 0;
  else if (magnitude(y) == 0x7F800000 && magnitude(x) == 0x7F800000)
    angle = x < 0 ? 3 * PI / 4 : PI / 4;
  else
    angle = angleOf(__value(magnitude(y)), x);
  return withSignOf(angle, y);
}
INLINE double asinOf(float x) {
  const double angle = angleOf(__value(magnitude(x)), __builtin_sqrt((1 - (double)x) * (1 + (double)x)));
  return withSignOf(angle, x);
}
INLINE double acosOf(float x) { return angleOf(__builtin_sqrt((1 - (double)x) * (1 + (double)x)), x); }
INLINE double atanOfAny(float x) { return withSignOf(angleOf(__value(magnitude(x)), 1), x); }

CONST float __atan_f32(float x) { return atanOfAny(x); }
CONST float __atan2_f32(float y, float x) { return atan2Of(y, x); }
CONST float __asin_f32(float x) { return magnitude(x) > 0x3F800000 ? NAN : (float)asinOf(x); }
CONST float __acos_f32(float x) { return magnitude(x) > 0x3F800000 ? NAN : (float)acosOf(x); }
CONST float __atanpi_f32(float x) { return atanOfAny(x) * (1 / PI); }
CONST float __atan2pi_f32(float y, float x) { return atan2Of(y, x) * (1 / PI); }
CONST float __asinpi_f32(float x) { return magnitude(x) > 0x3F800000 ? NAN : (float)(asinOf(x) * (1 / PI)); }
CONST float __acospi_f32(float x) { return magnitude(x) > 0x3F800000 ? NAN : (float)(acosOf(x) * (1 / PI)); }

// ---- Hyperbolic functions

CONST float __sinh_f32(float x) {
  const double a = __value(magnitude(x));
  if (!(a < 128)) return x != x ? x : withSign(INFINITY, x);
  const double e = expMinus1(a);
  return withSignOf((e + e / (e + 1)) / 2, x);
}
CONST float __cosh_f32(float x) {
  const double e = exp2Of(x * (1 / LN2));
  return (e + 1 / e) / 2;
}
CONST float __tanh_f32(float x) {
  if (x != x) return x;
  if (magnitude(x) > 0x41200000) return withSign(1, x);  // 10
  const double e = expMinus1(2 * (double)__value(magnitude(x)));
  return withSignOf(e / (e + 2), x);
}
CONST float __asinh_f32(float x) {
  if (magnitude(x) >= 0x7F800000) return x;
  const double a = __value(magnitude(x));
  return withSignOf(log1pOf(a + a * a / (1 + __builtin_sqrt(1 + a * a))), x);
}
CONST float __acosh_f32(float x) {
  if (!(x >= 1)) return NAN;
  if (x == INFINITY) return x;
  const double beyond = (double)x - 1;
  return log1pOf(beyond + __builtin_sqrt(beyond * (2 + beyond)));
}
CONST float __atanh_f32(float x) {
  if (magnitude(x) >= 0x3F800000) return magnitude(x) == 0x3F800000 ? withSign(INFINITY, x) : NAN;
  const double a = __value(magnitude(x));
  return withSignOf(log1pOf(2 * a / (1 - a)) / 2, x);
}

// ---- Error and gamma functions

INLINE double horner(const __constant double* coefficients, int count, double x) {
  double sum = coefficients[count - 1];
  _Pragma("unroll") for (int i = count - 2; i >= 0; --i) sum = sum * x + coefficients[i];
  return sum;
}

static __constant double kErf[] = {  // erf(x) / x by x^2, for |x| <= 1: 2^-35
    0x1.20dd7504045d6p+0, -0x1.81274665754c3p-2, 0x1.ce2f08fec14fdp-4, -0x1.b829c897922e5p-6,
    0x1.562a60ddba6e6p-8, -0x1.bccf664d7f763p-11, 0x1.d887505de3ba6p-14, -0x1.445f47d33d87bp-17};
static __constant double kErfc[] = {  // e^(x^2) erfc(x) (1 + 2x) by (x - 4) / (x + 4), for x from 1 to 10.1: 2^-35
    0x1.3ba5916eaaf59p+0,  -0x1.1df1ad00fd80ap-3, 0x1.f7f5d98735355p-7, 0x1.16ece10521d8dp-4,
    -0x1.9ddb0855af6adp-4, 0x1.7fef8db839d15p-4, -0x1.0fb1794adc272p-4, 0x1.3056dd2d7aaecp-5,
    -0x1.096679b6f5f92p-6, 0x1.4f5bac85129d1p-8, -0x1.7400156fdbe8ap-11, -0x1.7eeeafbf9ceaep-12};

INLINE double erfcBeyond1(double x) {
  return exp2Of(-x * x * (1 / LN2)) * horner(kErfc, 12, (x - 4) / (x + 4)) / (1 + 2 * x);
}
CONST float __erf_f32(float x) {
  const double a = __value(magnitude(x));
  if (a <= 1) return x * horner(kErf, 8, a * a);
  return x != x ? x : a > 4 ? withSign(1, x) : (float)withSignOf(1 - erfcBeyond1(a), x);
}
CONST float __erfc_f32(float x) {
  const double a = __value(magnitude(x));
  if (a <= 1) return 1 - x * horner(kErf, 8, a * a);
  if (x != x) return x;
  if (a > 10.1) return x < 0 ? 2 : 0;
  return x < 0 ? 2 - erfcBeyond1(a) : erfcBeyond1(a);
}

static __constant double kGamma[] = {  // gamma(1.5 + t): 2^-32
    0x1.c5bf891b4ef6bp-1,  0x1.08ea8b01f08f3p-5, 0x1.a8c4db79d1290p-2,  -0x1.b77b359dc9eafp-4, 0x1.283bfa133c608p-3,
    -0x1.3d7a7a2b888fap-4, 0x1.e00f9913b0ef1p-5, -0x1.38d1ca5e420e6p-5, 0x1.a95583594cd62p-6,  -0x1.06bf567aacfc1p-6,
    0x1.5fa9b8e87165dp-7,  -0x1.6f9eae290f62ep-7, 0x1.ea84b4ec28812p-8};
static __constant double kLogGamma[] = {  // lgamma(x) / ((x - 1) (x - 2)) by x - 1.5: 2^-36
    0x1.eeb95b094c191p-2,  -0x1.2aed059590edfp-3, 0x1.01af629ab6191p-4,  -0x1.007ab32bf8443p-5, 0x1.13343107e52a6p-6,
    -0x1.34d66edd5def8p-7, 0x1.64e99b24a9fd7p-8,  -0x1.a627bad15337ep-9, 0x1.f9834629b2e3dp-10, -0x1.22785e3a11763p-10,
    0x1.6286ab5c23374p-11, -0x1.3e4eeacdb5374p-11, 0x1.8b8a007d79e9bp-12};

CONST float __tgamma_f32(float x) {
  if (x == 0) return withSign(INFINITY, x);
  if (x >= 36) return INFINITY;
  if (x != x || x == -INFINITY || (x < 0 && wholeness(x))) return NAN;
  if (x < -44) return ((int)x & 1) ? 0.0f : -0.0f;
  // gamma(y + 1) = y gamma(y) leads into [1, 2].
  double y = x, up = 1, down = 1;
  for (; y > 2; up *= y) y -= 1;
  for (; y < 1; y += 1) down *= y;
  return up * horner(kGamma, 13, y - 1.5) / down;
}

// log |gamma x| for x > 0
INLINE double logGammaOf(double x) {
  if (x >= 8) {  // Stirling's series
    const double inverse = 1 / x, s = inverse * inverse;
    return (x - 0.5) * logOfNormal(x) - x + 0x1.d67f1c864beb4p-1 +
           inverse * (1 / 12.0 - s * (1 / 360.0 - s * (1 / 1260.0 - s * (1 / 1680.0))));
  }
  double y = x, up = 1, down = 1;
  for (; y > 2; up *= y) y -= 1;
  for (; y < 1; y += 1) down *= y;
  const double core = (y - 1) * (y - 2) * horner(kLogGamma, 13, y - 1.5);
  return up * down == 1 ? core : core + logOfNormal(up / down);
}

float __lgamma_r_f32_pi32(float x, int* sign) {
  *sign = 1;
  if (x != x) return x;
  if (magnitude(x) == 0x7F800000) return INFINITY;
  if (x > 0) return logGammaOf(x);
  if (x == 0 && __bits(x) >> 31) *sign = -1;
  if (wholeness(x)) return INFINITY;
  // gamma(x) gamma(-x) = -pi / (x sin(pi x))
  int n = 0;
  const double r = reduceHalves(x, &n), a = -(double)x;
  const double s = sinAt(n, r);
  *sign = s < 0 ? -1 : 1;
  return logOfNormal(PI / (a * (s < 0 ? -s : s))) - logGammaOf(a);
}
CONST float __lgamma_f32(float x) {
  int sign;
  return __lgamma_r_f32_pi32(x, &sign);
}
