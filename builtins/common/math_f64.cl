// Functions of doubles, within a few units of the last place. Where one step would lose too much, numbers are kept in
// two parts.
#include "opencl/memory.h"
#define T double
#define NAME(name) __##name##f64
#include "opencl/two_parts.h"

#define PI 0x1.921fb54442d18p+1
#define PI_LOW 0x1.1a62633145c07p-53
#define INFINITY __value(0x7FF0000000000000ul)
#define NAN __value(0x7FF8000000000000ul)

CONST double __sqrt_f64(double x);

INLINE ulong magnitude(double x) { return __bits(x) & 0x7FFFFFFFFFFFFFFF; }
INLINE double size(double x) { return __value(magnitude(x)); }
INLINE double withSign(double x, double sign) { return __value(magnitude(x) | __bits(sign) & 0x8000000000000000); }
INLINE bool isFinite(double x) { return magnitude(x) < 0x7FF0000000000000; }

// ---- Exponentials: e^x = 2^n * e^r with |r| <= log(2) / 2

static __constant double kExp[] = {  // (e^r - 1 - r) / r^2
    0x1p-1,                0x1.5555555555558p-3,  0x1.55555555543bcp-5,  0x1.111111110f8c6p-7,  0x1.6c16c17711a6dp-10,
    0x1.a01a01afc54d3p-13, 0x1.a019bd203ff17p-16, 0x1.71ddf75928ec6p-19, 0x1.288dc670fb6e2p-22, 0x1.af621e7a85ae6p-26};

INLINE double expMinus1(double r, double low) { return r + (low + r * r * POLYNOMIAL(kExp, r)); }

// x is left without the nearest whole number.
INLINE int splitWhole(double* x) {
  const double shifted = *x + 0x1.8p52;
  *x -= shifted - 0x1.8p52;
  return (int)__bits(shifted);
}

INLINE double scale(double x, int n) {  // n from -2000 to 1100
  if (n < -1000) return __value(__bits(x) + ((ulong)(n + 1000) << 52)) * 0x1p-1000;
  return n > 1000 ? x * 0x1p1000 * __value((ulong)(n + 23) << 52) : x * __value((ulong)(n + 1023) << 52);
}

// e^(x + low)
INLINE double expOf(double x, double low) {
  if (!(size(x) < 800)) return x > 0 ? INFINITY : x < 0 ? 0 : x;
  double n = x * (1 / 0x1.62e42fefa39efp-1);
  const int whole = splitWhole(&n);
  const Two r = addSmall(x - whole * 0x1.62e42fefa3800p-1, low - whole * 0x1.ef35793c76730p-45);
  return scale(1 + expMinus1(r.high, r.low), whole);
}
INLINE double expOf(double x) { return expOf(x, 0); }

CONST double __exp_f64(double x) { return expOf(x); }
CONST double __exp2_f64(double x) {
  if (!(size(x) < 1100)) return x > 0 ? INFINITY : x < 0 ? 0 : x;
  const int n = splitWhole(&x);
  return scale(1 + expMinus1(x * 0x1.62e42fefa39efp-1, 0), n);
}
CONST double __exp10_f64(double x) {
  if (!(size(x) < 400)) return x > 0 ? INFINITY : x < 0 ? 0 : x;
  double n = x * 0x1.a934f0979a371p+1;
  const int whole = splitWhole(&n);
  const double r = (x - whole * 0x1.34413509f7800p-2) - whole * 0x1.fef311f12b358p-46;
  return scale(1 + expMinus1(r * 0x1.26bb1bbb55516p+1, r * -0x1.f48ad494ea3e9p-53), whole);
}

INLINE double expm1Of(double x) {
  if (!(size(x) < 800)) return x > 0 ? INFINITY : x < 0 ? -1 : x;
  double n = x * (1 / 0x1.62e42fefa39efp-1);
  const int whole = splitWhole(&n);
  const Two r = addSmall(x - whole * 0x1.62e42fefa3800p-1, whole * -0x1.ef35793c76730p-45);
  const double part = expMinus1(r.high, r.low);
  if (whole == 0) return part;
  if (whole > 60 || whole < -60) return scale(1 + part, whole) - 1;
  const double power = __value((ulong)(whole + 1023) << 52);
  return (power - 1) + power * part;
}
CONST double __expm1_f64(double x) { return x == 0 ? x : expm1Of(x); }

// ---- Logarithms: x = 2^k * (1 + f), |f| small. With s = f / (2 + f), log(1 + f) is 2 s + s^3 (2/3 + ...), and 2 s is
// f - s f, whose first part is exact.

static __constant double kLog[] = {0x1.5555555555558p-1, 0x1.9999999995303p-2, 0x1.2492492df3035p-2,
                                   0x1.c71c62e0b72cep-3, 0x1.7462b661a64aap-3, 0x1.39fe212aef3dcp-3,
                                   0x1.2b5b85337437bp-3};

// The exponent that leaves x between sqrt(1/2) and sqrt(2). x is positive and finite.
INLINE int splitExponent(double* x) {
  int extra = 0;
  if (*x < 0x1p-1022) *x *= 0x1p54, extra = -54;
  const ulong offset = __bits(*x) - 0x3FE6A09E667F3BCD;
  *x = __value(__bits(*x) - (offset & 0xFFF0000000000000));
  return (int)((long)offset >> 52) + extra;
}

// log(1 + f) = f - the result
INLINE double logRest(double f) {
  const double s = f / (2 + f), z = s * s, square = f * f / 2;
  return square - s * (square + z * POLYNOMIAL(kLog, z));
}

INLINE double logOf(double x) {
  const int k = splitExponent(&x);
  const double f = x - 1;
  return k * 0x1.62e42fefa3800p-1 + (f - (logRest(f) - k * 0x1.ef35793c76730p-45));
}
#define IN_DOMAIN(x)                      \
  if (magnitude(x) == 0) return -INFINITY; \
  if (!(x > 0 && x < INFINITY)) return x > 0 ? INFINITY : NAN;
CONST double __log_f64(double x) {
  IN_DOMAIN(x)
  return logOf(x);
}
// The logarithm to another base: `factor` has two parts, the exponent's share as well.
INLINE double logTo(double x, double factor, double factorLow, double unit, double unitLow) {
  const int k = splitExponent(&x);
  const double f = x - 1;
  const Two log = addSmall(f, -logRest(f)), product = multiply(log, factor);
  return k * unit + (product.high + (product.low + log.high * factorLow + k * unitLow));
}
CONST double __log2_f64(double x) {
  IN_DOMAIN(x)
  return logTo(x, 0x1.71547652b82fep+0, 0x1.777d0ffda0d24p-56, 1, 0);
}
CONST double __log10_f64(double x) {
  IN_DOMAIN(x)
  return logTo(x, 0x1.bcb7b1526e50ep-2, 0x1.95355baaafad3p-57, 0x1.34413509f7800p-2, 0x1.fef311f12b358p-46);
}

INLINE double log1pOf(double x) {  // x > -1, finite
  if (x > -0.29 && x < 0.41) return x - logRest(x);
  const Two sum = add(1, x);
  double z = sum.high;
  const int k = splitExponent(&z);
  const double f = z - 1, lost = sum.low / sum.high;
  return k * 0x1.62e42fefa3800p-1 + (f - (logRest(f) - (k * 0x1.ef35793c76730p-45 + lost)));
}
CONST double __log1p_f64(double x) {
  if (x > -1 && x < INFINITY) return x == 0 ? x : log1pOf(x);
  return x == -1 ? -INFINITY : x == INFINITY ? x : NAN;
}

// ---- Powers need the logarithm to 2^-62, since up to 745 times its error counts.
//
// 1/c has few bits, so r = z / c - 1 is exact in two parts; then log x = k log 2 + log c + r - r^2/2 + ...

static __constant struct {
  double inverse, log, logLow;  // of c: see the table of the same shape for floats
} kCenters[16] = {
    {0x1.6c0p+0, -0x1.686c81e9b0000p-2, -0x1.4aec442be1015p-42},
    {0x1.5c8p+0, -0x1.3bdd24eb14000p-2, -0x1.6d425b478c893p-43},
    {0x1.4e8p+0, -0x1.11e0e2dad8000p-2, -0x1.cb700ee066349p-42},
    {0x1.418p+0, -0x1.d293581b6a000p-3, -0x1.3e6c7f6baaad1p-43},
    {0x1.350p+0, -0x1.815c0a1434000p-3, -0x1.7ead6836ff18cp-43},
    {0x1.2a0p+0, -0x1.371fc201e8000p-3, -0x1.ee8779b2d8abcp-44},
    {0x1.1f8p+0, -0x1.db5270187c000p-4, -0x1.9277856ae181fp-44},
    {0x1.158p+0, -0x1.4a50d3aa1a000p-4, -0x1.0400f67bb460fp-44},
    {0x1.0c8p+0, -0x1.868a83083e000p-5, -0x1.6cee2f65a9cb7p-45},
    {1, 0, 0},
    {1, 0, 0},
    {0x1.d40p-1, 0x1.700d30aeac000p-4, 0x1.c1e8da99ded32p-49},
    {0x1.bb0p-1, 0x1.28753bc11a000p-3, 0x1.7494e359302e6p-44},
    {0x1.a40p-1, 0x1.95a5adcf70000p-3, 0x1.7f22858a0ff6fp-47},
    {0x1.900p-1, 0x1.f991c6cb3a000p-3, 0x1.3797d99419be6p-43},
    {0x1.7d0p-1, 0x1.2e9e2bce12000p-2, 0x1.4300c128d1dc2p-45},
};
static __constant double kLogTail[] = {  // (log(1 + r) - r + r^2/2) / r^3
    0x1.5555555555555p-2, -0x1.0000000000003p-2, 0x1.999999999bdeap-3, -0x1.555555555a5bfp-3, 0x1.2492490701389p-3,
    -0x1.fffffd612c835p-4, 0x1.c71d7d757512ap-4, -0x1.99ae52a6ad4d2p-4, 0x1.7320116c88a58p-4, -0x1.2a139179d9efp-4};

INLINE Two logOfNormal(double x, int k) {  // k more is added to the exponent
  const ulong offset = __bits(x) - 0x3FE6000000000000;  // 0.6875
  const uint i = offset >> 48 & 15;
  const double z = __value(__bits(x) - (offset & 0xFFF0000000000000)), zTop = top(z), inverse = kCenters[i].inverse;
  k += (int)((long)offset >> 52);
  const Two r = add(zTop * inverse - 1, (z - zTop) * inverse);
  const Two square = multiply(r.high, r.high);
  const double tail = r.high * square.high * POLYNOMIAL(kLogTail, r.high) - r.high * r.low;
  const Two center = add(k * 0x1.62e42fefa3800p-1, kCenters[i].log), start = add(center.high, r.high);
  const Two sum = add(start.high, -square.high / 2);
  return addSmall(sum.high, sum.low + (start.low + center.low + ((k * 0x1.ef35793c76730p-45 + kCenters[i].logLow) +
                                                    (r.low - square.low / 2) + tail)));
}
INLINE Two logTwo(double x) {  // of 0 and infinity, too
  if (x == 0 || x == INFINITY) return two(x == 0 ? -INFINITY : INFINITY, 0);
  return x < 0x1p-1022 ? logOfNormal(x * 0x1p54, -54) : logOfNormal(x, 0);
}

// e^(y log)
INLINE double powerOf(Two log, double y) {
  const double rough = log.high * y;
  if (!(size(rough) < 800)) return rough > 0 ? INFINITY : 0;
  const Two exponent = multiply(log, y);
  return expOf(exponent.high, exponent.low);
}

// 0: y is no whole number, 1: odd, 2: even.
INLINE int wholeness(double y) {
  const ulong m = magnitude(y);
  if (m < 0x3FF0000000000000) return m == 0 ? 2 : 0;
  if (m >= 0x4340000000000000) return 2;
  const uint drop = 1075 - (uint)(m >> 52);
  const ulong mantissa = m & 0x000FFFFFFFFFFFFF | 0x0010000000000000;
  return mantissa & (1ul << drop) - 1 ? 0 : mantissa >> drop & 1 ? 1 : 2;
}

#include "opencl/powers.h"

CONST double __pown_f64(double x, int n) {
  if (n == 0) return 1;
  if (x != x) return x;
  const double power = powerOf(logTwo(size(x)), n);
  return n & 1 ? withSign(power, x) : power;
}

CONST double __rsqrt_f64(double x) { return 1 / __sqrt_f64(x); }
CONST double __hypot_f64(double x, double y) {
  double a = size(x), b = size(y);
  if (a == INFINITY || b == INFINITY) return INFINITY;
  if (a != a || b != b) return NAN;
  if (a < b) {
    const double c = a;
    a = b, b = c;
  }
  const double up = a > 0x1p500 ? 0x1p-600 : a < 0x1p-400 ? 0x1p600 : 1;
  a *= up, b *= up;
  return __sqrt_f64(a * a + b * b) * (up == 1 ? 1 : 1 / up);
}
CONST double __cbrt_f64(double x) {
  if (x == 0 || !isFinite(x)) return x;
  double a = size(x);
  const double up = a < 0x1p-900 ? 0x1p90 : a > 0x1p900 ? 0x1p-90 : 1;
  a *= up;
  double root = __value(__bits(a) / 3 + 0x2A9F7893782DA1CE);  // a third of the exponent: 4 good bits
  for (int i = 0; i < 3; ++i) {                               // each step triples them
    const double cube = root * root * root;
    root -= root * ((cube - a) / (2 * cube + a));
  }
  return withSign(up > 1 ? root * 0x1p-30 : up < 1 ? root * 0x1p30 : root, x);
}

// ---- Trigonometric functions: x = n * pi/2 + r, |r| <= pi/4, r in two parts

static __constant uint kTwoOverPi[] = {  // in units of 2^-32, 2^-64 ... behind two words of zeros
    0,          0,          0xA2F9836E, 0x4E441529, 0xFC2757D1, 0xF534DDC0, 0xDB629599, 0x3C439041, 0xFE5163AB,
    0xDEBBC561, 0xB7246E3A, 0x424DD2E0, 0x06492EEA, 0x09D1921C, 0xFE1DEB1C, 0xB129A73E, 0xE88235F5, 0x2EBB4484,
    0xE99C7026, 0xB45F7E41, 0x3991D639, 0x835339F4, 0x9C845F8B, 0xBDF9283B, 0x1FF897FF, 0xDE05980F, 0xEF2F118B,
    0x5A0A6D1F, 0x6D367ECF, 0x27CB09B7, 0x4F463F66, 0x9E5FEA2D, 0x7527BAC7, 0xEBE5F17B, 0x3D0739F7, 0x8A5292EA,
    0x6BFB5FB1, 0x1F8D5D08, 0x56033046, 0xFC7B6BAB, 0xF0CFBC20, 0x9AF4361D, 0xA9E39161, 0x5EE61B08};

// x = m * 2^e with m of 53 bits. Of x * 2/pi only what counts less than 4 matters: m times the 192 bits of 2/pi that
// begin with the one worth 2^(1-e).
static __attribute__((noinline)) Two reduceLarge(double x, int* n) {
  const int first = (int)(magnitude(x) >> 52) - 1075 + 62;
  const ulong m = __bits(x) & 0x000FFFFFFFFFFFFF | 0x0010000000000000, mLow = (uint)m, mHigh = m >> 32;
  __constant const uint* w = kTwoOverPi + first / 32;
  const int shift = first % 32;
  uint product[6];  // of the six words, the lowest first
  ulong carry = 0, before = 0;
  for (int i = 0; i < 6; ++i) {
    const ulong bits = ((ulong)w[5 - i] << 32 | w[6 - i]) << shift >> 32;
    const ulong low = bits * mLow, high = before * mHigh, sum = (ulong)(uint)low + (uint)high + carry;
    product[i] = sum;
    carry = (sum >> 32) + (low >> 32) + (high >> 32);
    before = bits;
  }
  const ulong turns = (ulong)product[5] << 32 | product[4], behind = (ulong)product[3] << 32 | product[2];
  const ulong quarter = (turns + (1ul << 61)) >> 62;
  *n = x < 0 ? -(int)quarter : (int)quarter;
  const long rest = turns - (quarter << 62);
  // In quarters: rest * 2^-62 + behind * 2^-126
  const long upper = rest >> 32;
  const Two r = add((double)upper * 0x1p-30, (double)(uint)rest * 0x1p-62);
  const Two all = add(r, two((double)behind * 0x1p-126, 0));
  const Two angle = multiply(all, PI / 2);
  const Two result = addSmall(angle.high, angle.low + all.high * (PI_LOW / 2));
  return x < 0 ? two(-result.high, -result.low) : result;
}

INLINE Two reduce(double x, int* n) {
  if (!(size(x) < 0x1p19)) return isFinite(x) ? reduceLarge(x, n) : two(NAN, 0);
  double quarters = x * (2 / PI);
  *n = splitWhole(&quarters);
  const double w = *n;  // pi/2 in pieces of 33 bits: the products are exact
  const Two a = add(x - w * 0x1.921fb54400000p+0, -w * 0x1.0b4611a600000p-34);
  const Two b = add(a.high, -w * 0x1.3198a2e000000p-69);
  return addSmall(b.high, b.low + (a.low - w * 0x1.b839a252049c1p-104));
}

static __constant double kSin[] = {-0x1.5555555555555p-3, 0x1.111111111101fp-7,   -0x1.a01a019fe8decp-13,
                                   0x1.71de3a10d8acdp-19, -0x1.ae63f901c27d6p-26, 0x1.60e688531eb36p-33,
                                   -0x1.8db7ffbf69c4dp-41};
static __constant double kCos[] = {0x1.5555555555555p-5,   -0x1.6c16c16c16a34p-10, 0x1.a01a019fb852fp-16,
                                   -0x1.27e4faefdabf1p-22, 0x1.1eecd782f50e5p-29,  -0x1.92a8707a20c7fp-37,
                                   0x1.35b95c85084d2p-45};

INLINE double sinOf(Two r) {
  const double s = r.high * r.high;
  return r.high + (r.low * (1 - s / 2) + r.high * s * POLYNOMIAL(kSin, s));
}
INLINE double cosOf(Two r) {
  const double s = r.high * r.high, most = 1 - s / 2;
  return most + (((1 - most) - s / 2) + (s * s * POLYNOMIAL(kCos, s) - r.high * r.low));
}

// x is taken to the nearest half, which is exact.
INLINE Two reduceHalves(double x, int* n) {
  if (!(size(x) < 0x1p53)) return two(x - x, 0);  // a whole, even number; infinity has no value
  const double whole = size(2 * x) < 0x1p52 ? 2 * x + withSign(0x1p52, x) - withSign(0x1p52, x) : 2 * x;
  *n = (int)(long)whole;
  const double rest = 2 * x - whole;
  const Two angle = multiply(rest, PI / 2);
  return two(angle.high, angle.low + rest * (PI_LOW / 2));
}

typedef Two Angle;
INLINE T rounded(Angle angle) { return angle.high; }
#include "opencl/trigonometry.h"

// ---- Inverse trigonometric functions: all are the angle of a point.

static __constant double kAtan[] = {-0x1.5555555555555p-2, 0x1.9999999999816p-3,  -0x1.2492492481dc7p-3,
                                    0x1.c71c71bcb5153p-4,  -0x1.745d156a44848p-4, 0x1.3b137c610dce5p-4,
                                    -0x1.110d3322d701bp-4, 0x1.e17f947820cfap-5,  -0x1.abcea1277fae8p-5,
                                    0x1.7220f482cbe77p-5,  -0x1.14d6c99d3ca66p-5, 0x1.fbecc78021fd4p-7};

// Of (x, y) with both at least 0 and one above, and finite; from 0 to pi/2.
INLINE Two firstAngle(double y, double x) {
  const double largest = x > y ? x : y;
  if (largest > 0x1p1000) x *= 0x1p-100, y *= 0x1p-100;
  if (largest < 0x1p-900) x *= 0x1p100, y *= 0x1p100;
  // From the nearest of 0, pi/4 and pi/2 it is at most pi/8.
  const double slope = 0x1.a8279ap-2;
  double rise, run;
  Two start;
  if (y < slope * x)
    rise = y, run = x, start = two(0, 0);
  else if (x < slope * y)
    rise = -x, run = y, start = two(PI / 2, PI_LOW / 2);
  else
    rise = y - x, run = y + x, start = two(PI / 4, PI_LOW / 4);
  const double q = rise / run, s = q * q, rest = q * s * POLYNOMIAL(kAtan, s);
  if (start.high == 0) return two(q, rest);
  const Two sum = addSmall(start.high, q);
  return two(sum.high, sum.low + (rest + start.low));
}
// The same with any x, from 0 to pi.
INLINE double angleOf(double y, double x) {
  const Two first = firstAngle(y, size(x));
  if (x >= 0) return first.high + first.low;
  const Two sum = addSmall(PI, -first.high);
  return sum.high + (sum.low + (PI_LOW - first.low));
}

INLINE double atan2Of(double y, double x) {
  if (x != x || y != y) return NAN;
  double angle;
  if (y == 0)
    angle = __bits(x) >> 63 ? PI : 0;
  else if (!isFinite(y))
    angle = isFinite(x) ? PI / 2 : x > 0 ? PI / 4 : 3 * PI / 4;
  else if (!isFinite(x))
    angle = x > 0 ? 0 : PI;
  else
    angle = angleOf(size(y), x);
  return withSign(angle, y);
}
INLINE double besideOf(double x) { return __sqrt_f64((1 - x) * (1 + x)); }
INLINE double asinOf(double x) { return x == 0 ? x : withSign(angleOf(size(x), besideOf(x)), x); }
INLINE double acosOf(double x) { return size(x) == 1 ? (x < 0 ? PI : 0) : angleOf(besideOf(x), x); }

CONST double __atan_f64(double x) { return atan2Of(x, 1); }
CONST double __atan2_f64(double y, double x) { return atan2Of(y, x); }
CONST double __asin_f64(double x) { return size(x) <= 1 ? asinOf(x) : NAN; }
CONST double __acos_f64(double x) { return size(x) <= 1 ? acosOf(x) : NAN; }
CONST double __atanpi_f64(double x) { return atan2Of(x, 1) * 0x1.45f306dc9c883p-2; }
CONST double __atan2pi_f64(double y, double x) { return atan2Of(y, x) * 0x1.45f306dc9c883p-2; }
CONST double __asinpi_f64(double x) { return size(x) <= 1 ? asinOf(x) * 0x1.45f306dc9c883p-2 : NAN; }
CONST double __acospi_f64(double x) { return size(x) <= 1 ? acosOf(x) * 0x1.45f306dc9c883p-2 : NAN; }

// ---- Hyperbolic functions

CONST double __sinh_f64(double x) {
  const double a = size(x);
  if (a < 0x1p-28) return x;
  if (a > 22) return withSign(a > 709 ? expOf(a - 1) * 0x1.5bf0a8b145769p+0 : expOf(a) / 2, x);
  const double e = expm1Of(a);
  return withSign((e + e / (e + 1)) / 2, x);
}
CONST double __cosh_f64(double x) {
  const double a = size(x);
  if (a > 22) return a > 709 ? expOf(a - 1) * 0x1.5bf0a8b145769p+0 : expOf(a) / 2;
  const double e = expOf(a);
  return (e + 1 / e) / 2;
}
CONST double __tanh_f64(double x) {
  const double a = size(x);
  if (a < 0x1p-28 || a != a) return x;
  if (a > 20) return withSign(1, x);
  const double e = expm1Of(2 * a);
  return withSign(e / (e + 2), x);
}
CONST double __asinh_f64(double x) {
  const double a = size(x);
  if (a < 0x1p-28 || !isFinite(x)) return x;
  if (a > 0x1p28) return withSign(logOf(a) + 0x1.62e42fefa39efp-1, x);
  return withSign(log1pOf(a + a * a / (1 + __sqrt_f64(1 + a * a))), x);
}
CONST double __acosh_f64(double x) {
  if (!(x >= 1)) return NAN;
  if (x > 0x1p28) return x == INFINITY ? x : logOf(x) + 0x1.62e42fefa39efp-1;
  const double beyond = x - 1;
  return log1pOf(beyond + __sqrt_f64(beyond * (2 + beyond)));
}
CONST double __atanh_f64(double x) {
  const double a = size(x);
  if (a < 0x1p-28) return x;
  if (!(a < 1)) return a == 1 ? withSign(INFINITY, x) : NAN;
  return withSign(log1pOf(2 * a / (1 - a)) / 2, x);
}

// ---- Error functions

static __constant double kErf[] = {  // erf(x) / x by x^2, for |x| <= 1
    0x1.20dd750429b6dp+0,  -0x1.812746b0379c6p-2,  0x1.ce2f21a0419ccp-4,  -0x1.b82ce3123e1cep-6,
    0x1.565bcd038e401p-8,  -0x1.c02db2066953bp-11, 0x1.f9a2e9fbf707ap-14, -0x1.f4cd524202a72p-17,
    0x1.b99ca0c0824aep-20, -0x1.5c7d2fb4d3a0bp-23, 0x1.d35bd7dfe665dp-27, -0x1.2ab556622c3b9p-31,
    -0x1.2ae503893804p-33, 0x1.f78e968117323p-36};
static __constant double kErfc[] = {  // e^(x^2) erfc(x) (1 + 2x) by (x - 2.5) / (x + 2.5), for x from 1 to 5
    0x1.43cc6f6c9672cp+0,  -0x1.f52c5d7e22302p-4, -0x1.959ac16f85712p-4, 0x1.42d379989b59cp-3,  -0x1.a5c0c8a4044dap-4,
    0x1.0c6092a5a66a1p-5,  0x1.e894896e09e46p-11, -0x1.1f2f132766101p-8, 0x1.01e11a97a19a6p-11, 0x1.4b6a47b2ecdf0p-11,
    -0x1.731a884e0ff61p-14, -0x1.dc22e9a2d8a65p-14, 0x1.a3af3ff2960d4p-18, 0x1.7c437e28643b7p-16, 0x1.64ea203b98c10p-19,
    -0x1.0c90160d55cd9p-18, -0x1.a4481ed632499p-20};
static __constant double kErfcFar[] = {  // e^(x^2) erfc(x) x sqrt(pi) by 1/x^2, from 5 on
    0x1p+0,                -0x1.ffffffffffa51p-2, 0x1.7fffffff82ad8p-1,  -0x1.dfffffa4cd743p+0, 0x1.a3ffec0515732p+2,
    -0x1.d87d282f21830p+4, 0x1.44b4b773eeb34p+7,  -0x1.06bbb948b0a7cp+10, 0x1.dfd7f2a81e13dp+12, -0x1.c99307d795259p+15,
    0x1.8d6b447f7e169p+18, -0x1.0054ef642b833p+21, 0x1.570b8d8ab7623p+22};

INLINE double erfcBeyond1(double x) {
  const Two square = multiply(x, x);
  const double power = expOf(-square.high, -square.low);
  if (x > 5) return power * (POLYNOMIAL(kErfcFar, 1 / square.high) / (x * 0x1.c5bf891b4ef6bp+0));
  return power * (POLYNOMIAL(kErfc, (x - 2.5) / (x + 2.5)) / (1 + 2 * x));
}
CONST double __erf_f64(double x) {
  const double a = size(x);
  if (a <= 1) return x * POLYNOMIAL(kErf, a * a);
  return x != x ? x : withSign(a > 6 ? 1 : 1 - erfcBeyond1(a), x);
}
CONST double __erfc_f64(double x) {
  const double a = size(x);
  if (a <= 1) return 1 - x * POLYNOMIAL(kErf, a * a);
  if (x != x) return x;
  if (a > 28) return x < 0 ? 2 : 0;
  return x < 0 ? 2 - erfcBeyond1(a) : erfcBeyond1(a);
}

// ---- Gamma functions

static __constant double kGamma[] = {  // gamma(1.5 + t)
    0x1.c5bf891b4ef6bp-1,  0x1.08ea88ee5619cp-5,   0x1.a8c4dba620d58p-2,  -0x1.b77ac1ca2dcabp-4,
    0x1.283bd374eadabp-3,  -0x1.3d88cfe56716ep-4,  0x1.e022b743d0702p-5,  -0x1.374fd5a85a843p-5,
    0x1.a752c67eb605dp-6,  -0x1.1a2c30f8def74p-6,  0x1.7991e760184a3p-7,  -0x1.f7fa735e7333ep-8,
    0x1.504d6f0e1fffep-8,  -0x1.c0c9137946e79p-9,  0x1.2b48ecb68cfadp-9,  -0x1.8cf2aff0a8622p-10,
    0x1.08a9773a0b118p-10, -0x1.74558a9281aefp-11, 0x1.f076f989ef310p-12, -0x1.bbd59618e79efp-13,
    0x1.27e540fa0105ep-13, -0x1.1123e91f561a5p-12, 0x1.6c3032e6c6f69p-13};
static __constant double kLogGamma[] = {  // lgamma(x) / ((x - 1) (x - 2)) by x - 1.5
    0x1.eeb95b094c191p-2,  -0x1.2aed059bd6085p-3,  0x1.01af62a2929e1p-4,  -0x1.007aa83cef9abp-5,
    0x1.133423527ae27p-6,  -0x1.34dbda128eee5p-7,  0x1.64f0664fb6518p-8,  -0x1.a5035375acabep-9,
    0x1.f814b951d538bp-10, -0x1.313e5323120b7p-10, 0x1.750aa27fe4301p-11, -0x1.cb502b140a127p-12,
    0x1.1c7b46046a59cp-12, -0x1.61854b057e6e9p-13, 0x1.ba26ce28a34b0p-14, -0x1.1cf3272629995p-14,
    0x1.672b94917149fp-15, -0x1.6880fac68f031p-16, 0x1.c7d009a4fae3ap-17, -0x1.36d84fee907ffp-16,
    0x1.8ca55ab6b8718p-17};

// log gamma(x) - ((x - 1/2) log x - x + log(2 pi) / 2), for x >= 10
INLINE double stirlingRest(double x) {
  const double inverse = 1 / x, s = inverse * inverse;
  return inverse *
         (1 / 12.0 -
          s * (1 / 360.0 - s * (1 / 1260.0 - s * (1 / 1680.0 - s * (1 / 1188.0 - s * (691 / 360360.0 - s / 156))))));
}
#define HALF_LOG_2PI 0x1.d67f1c864beb4p-1
#define HALF_LOG_2PI_LOW -0x1.65b5a1b7ff5dfp-55

// gamma(x) to that power, for x >= 10
INLINE double gammaFar(double x, double power) {
  const Two log = multiply(logTwo(x), x - 0.5), less = add(log, two(-x, 0));
  const Two all = add(less, two(HALF_LOG_2PI, HALF_LOG_2PI_LOW + stirlingRest(x)));
  return expOf(power * all.high, power * all.low);
}

CONST double __tgamma_f64(double x) {
  if (x == 0) return withSign(INFINITY, x);
  if (x != x || x == -INFINITY || (x < 0 && wholeness(x))) return NAN;
  if (x >= 10) return x > 172 ? INFINITY : gammaFar(x, 1);
  if (x < -10) {
    // gamma(x) gamma(-x) = -pi / (x sin(pi x))
    if (x < -190) return (long)x & 1 ? 0.0 : -0.0;
    int n = 0;
    const Two r = reduceHalves(x, &n);
    const double root = gammaFar(-x, -0.5f);  // its square alone may be too small
    return root * (PI / (-x * sinAt(n, r))) * root;
  }
  double y = x, up = 1, down = 1;  // gamma(y + 1) = y gamma(y) leads into [1, 2]
  for (; y > 2; up *= y) y -= 1;
  for (; y < 1; y += 1) down *= y;
  return up * POLYNOMIAL(kGamma, y - 1.5) / down;
}

// log |gamma x| for x > 0
INLINE double logGammaOf(double x) {
  if (x >= 10) return x > 0x1p1000 ? x * (logOf(x) - 1) : (x - 0.5) * logOf(x) - x + (HALF_LOG_2PI + stirlingRest(x));
  if (x < 0x1p-60) return -logOf(x);
  double y = x, up = 1, down = 1;
  for (; y > 2; up *= y) y -= 1;
  for (; y < 1; y += 1) down *= y;
  const double core = (y - 1) * (y - 2) * POLYNOMIAL(kLogGamma, y - 1.5);
  return up == 1 && down == 1 ? core : core + logOf(up / down);
}

double __lgamma_r_f64_pi32(double x, int* sign) {
  *sign = 1;
  if (x != x) return x;
  if (!isFinite(x)) return INFINITY;
  if (x > 0) return logGammaOf(x);
  if (x == 0 && __bits(x) >> 63) *sign = -1;
  if (wholeness(x)) return INFINITY;
  int n = 0;
  const Two r = reduceHalves(x, &n);
  const double s = sinAt(n, r);
  *sign = s < 0 ? -1 : 1;
  if (x > -0x1p-60) return -logOf(-x);
  return logOf(PI / size(x * s)) - logGammaOf(-x);
}
CONST double __lgamma_f64(double x) {
  int sign;
  return __lgamma_r_f64_pi32(x, &sign);
}
