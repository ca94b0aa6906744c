// Functions whose results are exact, or which have two, against the C library.
#include <climits>

#include "accuracy/accuracy.h"

// Functions with two results return one and store the other through the last pointer. The sin,
// cos, fmax and fmin declared here are not tried by themselves but serve as references for sincos,
// maxmag and minmag.
#define DECLARE(T, c)                          \
  extern "C" {                                 \
  T __nextafter_##c(T, T);                     \
  int __ilogb_##c(T);                          \
  T __frexp_##c##_pi32(T, int*);               \
  T __modf_p##c(T, T*);                        \
  T __fract_p##c(T, T*);                       \
  T __remquo_##c##_pi32(T, T, int*);           \
  T __fma_##c(T, T, T);                        \
  T __sincos_p##c(T, T*);                      \
  T __sin_##c(T);                              \
  T __cos_##c(T);                              \
  T __sign_##c(T);                             \
  T __fmax_##c(T, T);                          \
  T __fmin_##c(T, T);                          \
  T __maxmag_##c(T, T);                        \
  T __minmag_##c(T, T);                        \
  T __lgamma_r_##c##_pi32(T, int*);            \
  }
DECLARE(float, f32)
DECLARE(double, f64)
#ifdef SUBNORMALS_MAY_BE_ZERO  // of GPUs alone, whose own instructions are less exact
extern "C" float __precise_fp32_div_f32(float, float), __precise_fp32_sqrt_f32(float);
#endif

namespace {

// Any NaN matches any NaN, but zeros must agree in sign.
template <class T>
bool same(T a, T b) {
  return a != a ? b != b : a == b && std::signbit(a) == std::signbit(b);
}
// Which zero is the larger one is left open.
template <class T>
bool equal(T a, T b) {
  return a != a ? b != b : a == b;
}
// The fraction must stay below 1: for x = -1e-10f, x - floor(x) rounds to 1, and fmin pulls it
// back to the largest float under 1. NaN and zeros come back as they are, and infinities give a
// zero of their sign.
template <class T>
T fractionOf(T x) {
  if (x != x || x == 0) return x;
  return std::isinf(x) ? std::copysign(T(0), x) : std::fmin(x - std::floor(x), std::nextafter(T(1), T(0)));
}
// Checks the sign that lgamma_r stores against that of tgamma. Where tgamma is NaN or has
// underflowed to zero, or x is zero, whichever sign was stored is accepted.
template <class T>
bool hasGammaSign(T x, int sign) {
  const T gamma = std::tgamma(x);
  return std::isnan(gamma) || gamma == 0 || x == 0 || sign == (std::signbit(gamma) ? -1 : 1);
}

// `right` says whether the function is, for arguments x, y and z; p, q, m and n are for second results.
template <class T, class Right>
void tryExact(const char* name, Right right) {
  if (!isChosen(name)) return;
  Worst worst;
  // The fixed seed gives each function of one type the same 300000 triples; all three numbers are
  // drawn even when `right` uses fewer.
  std::mt19937_64 random(1);
  for (int i = 0; i < 300000; ++i) {
    const T x = anyNumber<T>(random), y = anyNumber<T>(random), z = anyNumber<T>(random);
    // Worst has no place for z, so a failure of fma shows x and y alone.
    worst.add(right(x, y, z) ? 0 : INFINITY, x, y, true);
  }
  report(name, 0, worst);
}

}  // namespace

void tryExactFunctions() {
// Variadic because the expressions contain commas. The expression becomes the body of a lambda,
// where p, q, m and n start at zero for each call.
#define TRY(T, c, name, ...)                                                              \
  tryExact<T>(#name "_" #c, [](T x, [[maybe_unused]] T y, [[maybe_unused]] T z) -> bool { \
    [[maybe_unused]] T p = 0, q = 0;                                                      \
    [[maybe_unused]] int m = 0, n = 0;                                                    \
    return __VA_ARGS__;                                                                   \
  });
// The && matters where there is a second result: it is read after the call that stores it. ilogb
// spells out the values for zero, NaN and infinity, which C leaves to the implementation. frexp
// skips infinities and NaN, whose exponent is unspecified. remquo compares the low three bits of
// the quotient, as many as C promises. sincos is held against the sin and cos declared above, not
// those of the C library. For lgamma_r the comma discards the logarithm, and just the sign is
// checked.
#define TRY_ALL(T, c)                                                                                             \
  TRY(T, c, nextafter, same<T>(__nextafter_##c(x, y), std::nextafter(x, y)))                                      \
  TRY(T, c, ilogb, __ilogb_##c(x) == (x != x || x == 0 ? INT_MIN : std::isinf(x) ? INT_MAX : std::ilogb(x)))      \
  TRY(T, c, frexp, !std::isfinite(x) || (same<T>(__frexp_##c##_pi32(x, &m), std::frexp(x, &n)) && m == n))        \
  TRY(T, c, modf, same<T>(__modf_p##c(x, &p), std::modf(x, &q)) && same(p, q))                                    \
  TRY(T, c, fract, same<T>(__fract_p##c(x, &p), fractionOf(x)) && same<T>(p, std::floor(x)))                      \
  TRY(T, c, remquo, same<T>(__remquo_##c##_pi32(x, y, &m), std::remquo(x, y, &n)) &&                              \
                        (std::isnan(x) || std::isnan(y) || std::isinf(x) || y == 0 || (m & 7) == (n & 7)))        \
  TRY(T, c, fma, same<T>(__fma_##c(x, y, z), std::fma(x, y, z)))                                                  \
  TRY(T, c, sincos, same(__sincos_p##c(x, &p), __sin_##c(x)) && same(p, __cos_##c(x)))                            \
  TRY(T, c, sign, same<T>(__sign_##c(x), x != x ? 0 : x == 0 ? x : std::copysign(T(1), x)))                       \
  TRY(T, c, maxmag, equal<T>(__maxmag_##c(x, y), std::fabs(x) > std::fabs(y)   ? x                                 \
                                                : std::fabs(y) > std::fabs(x) ? y                                 \
                                                                              : __fmax_##c(x, y)))                 \
  TRY(T, c, minmag, equal<T>(__minmag_##c(x, y), std::fabs(x) < std::fabs(y)   ? x                                 \
                                                : std::fabs(y) < std::fabs(x) ? y                                 \
                                                                              : __fmin_##c(x, y)))                 \
  TRY(T, c, lgamma_r, (__lgamma_r_##c##_pi32(x, &m), hasGammaSign(x, m)))
  TRY_ALL(float, f32)
  TRY_ALL(double, f64)
#ifdef SUBNORMALS_MAY_BE_ZERO
  const auto hasSubnormals = [](auto... x) { return (... || (x != 0 && std::fabs(x) < 0x1p-126f)); };
  // Cases with a subnormal argument or quotient are skipped, since either may have been turned
  // into zero.
  tryExact<float>("precise_fp32_div", [=](float x, float y, float) {
    return hasSubnormals(x, y, x / y) || same(__precise_fp32_div_f32(x, y), x / y);
  });
  // The root of a normal float is never subnormal, so looking at x is enough.
  tryExact<float>("precise_fp32_sqrt", [=](float x, float, float) {
    return hasSubnormals(x) || same(__precise_fp32_sqrt_f32(x), std::sqrt(x));
  });
#endif
}
