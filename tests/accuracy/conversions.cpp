// Conversions are exact in every rounding, for all arguments of up to 32 bits and random ones of 64; so are halves.
#include <atomic>
#include <cfenv>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <limits>
#include <random>
#include <thread>
#include <type_traits>

#include "accuracy/accuracy.h"

namespace {

using i8 = int8_t;
using u8 = uint8_t;
using i16 = int16_t;
using u16 = uint16_t;
using i32 = int32_t;
using u32 = uint32_t;
using i64 = int64_t;
using u64 = uint64_t;
using f32 = float;
using f64 = double;

// Calls F for each of the eight integer types with its OpenCL name, which goes into the symbol,
// its C++ alias, which goes into the signature, and whatever else was passed.
#define INTEGERS(F, ...) \
  F(char, i8, __VA_ARGS__) F(uchar, u8, __VA_ARGS__) F(short, i16, __VA_ARGS__) F(ushort, u16, __VA_ARGS__) \
  F(int, i32, __VA_ARGS__) F(uint, u32, __VA_ARGS__) F(long, i64, __VA_ARGS__) F(ulong, u64, __VA_ARGS__)

// What is told by a name: saturation, and a rounding (none: the default one).
struct Way {
  const char* suffix;
  bool saturated;
  int rounding;
};

// `_sat` alone is listed with FE_TOWARDZERO, the OpenCL default for conversions from floating
// point to integers.
#define FROM_FLOAT_WAYS(F, ...)                                                              \
  F(_rte, false, FE_TONEAREST, __VA_ARGS__) F(_rtp, false, FE_UPWARD, __VA_ARGS__)           \
  F(_rtn, false, FE_DOWNWARD, __VA_ARGS__) F(_sat, true, FE_TOWARDZERO, __VA_ARGS__)         \
  F(_sat_rte, true, FE_TONEAREST, __VA_ARGS__) F(_sat_rtp, true, FE_UPWARD, __VA_ARGS__)     \
  F(_sat_rtn, true, FE_DOWNWARD, __VA_ARGS__)
#define TO_FLOAT_WAYS(F, ...)                                                                \
  F(_rtp, false, FE_UPWARD, __VA_ARGS__) F(_rtn, false, FE_DOWNWARD, __VA_ARGS__)            \
  F(_rtz, false, FE_TOWARDZERO, __VA_ARGS__)

// ---- What is right. The rounding mode is the thread's.

template <class To, class From>
bool expected(From x, bool saturated, To& to) {  // false: there is no right answer
  if constexpr (std::is_integral_v<To> && std::is_same_v<From, float>) {
    const float whole = std::nearbyint(x);
    // `beyond` is max + 1, which a float holds exactly while it may not hold max: for i32 this is
    // 2 * 2^30 = 2^31, whereas 2147483647 would round up to 2^31 and let that value through to an
    // overflowing cast.
    constexpr float low = std::numeric_limits<To>::min(), beyond = 0x1p1f * (std::numeric_limits<To>::max() / 2 + 1);
    const bool isInside = whole >= low && whole < beyond;
    if (isInside) return to = To(whole), true;
    // NaN fails the range test as well and is told apart first, or it would end as the maximum.
    to = whole != whole ? 0 : whole < 0 ? std::numeric_limits<To>::min() : std::numeric_limits<To>::max();
    return saturated;
  }
  using Wide = std::conditional_t<sizeof(From) < 8, double, long double>;  // has all digits of x
  const Wide value = x;
  if constexpr (std::is_integral_v<To>) {
    const Wide whole = std::is_integral_v<From> ? value : std::nearbyint(value);
    const long double low = std::numeric_limits<To>::min(), high = std::numeric_limits<To>::max();
    // Negated as a whole so that NaN, for which both comparisons are false, comes in here and does
    // not reach the cast.
    if (!(whole >= low && whole <= high)) {
      if (!saturated) return false;
      to = whole != whole ? 0 : whole < low ? std::numeric_limits<To>::min() : std::numeric_limits<To>::max();
      return true;
    }
    to = To(whole);
  } else {
    // Volatile forces the conversion to happen at run time, under the mode that the caller has
    // set; done at compile time, it would be rounded to nearest.
    volatile Wide exact = value;
    volatile To rounded = To(exact);
    to = rounded;
  }
  return true;
}

// For floating point, +0 and -0 differ here, while any two NaNs agree.
template <class T>
bool same(T a, T b) {
  if constexpr (std::is_integral_v<T>) return a == b;
  else return a == b ? std::signbit(a) == std::signbit(b) : a != a && b != b;
}

template <class From>
From fromBits(u64 bits) {
  From x;
  memcpy(&x, &bits, sizeof x);
  return x;
}

// Splits the arguments into 256 parts for inParallel. A match counts as error 0 and a mismatch as
// INFINITY, so with the limit of 0 one wrong result is enough to show.
template <class To, class From>
void tryConversion(const char* name, To (*convert)(From), bool saturated, int rounding) {
  if (!isChosen(name)) return;
  const Worst worst = inParallel(256, [=](unsigned part) {
    Worst own;
    // Changing the rounding mode takes longer than a conversion: many arguments share it.
    constexpr size_t kMany = 4096;
    From arguments[kMany];
    To right[kMany];
    bool isDefined[kMany];
    size_t count = 0;
    // The right answers are computed in the wanted mode, then the nearest mode is restored before
    // `convert` runs: it has to round as its name says without help from the mode.
    const auto tryAll = [&] {
      std::fesetround(rounding);
      for (size_t i = 0; i < count; ++i) isDefined[i] = expected(arguments[i], saturated, right[i]);
      std::fesetround(FE_TONEAREST);
      for (size_t i = 0; i < count; ++i)
        if (isDefined[i]) own.add(same(convert(arguments[i]), right[i]) ? 0 : INFINITY, double(arguments[i]));
      count = 0;
    };
    const auto one = [&](From x) {
      arguments[count++] = x;
      if (count == kMany) tryAll();
    };
    if constexpr (sizeof(From) < 8) {
      constexpr u64 all = 1ull << (8 * sizeof(From));
      // Part p takes bit patterns whose low byte is p, so no two parts overlap. Types of 8 and 16
      // bits are covered in full, those of 32 bits are thinned out: with a step of 4, part 3 tries
      // 3, 1027, 2051 and so on.
      for (u64 bits = part; bits < all; bits += 256 * (all > 65536 ? step : 1)) one(fromBits<From>(bits));
    } else {
      std::mt19937_64 random(part);
      for (int i = 0; i < 20000; ++i) one(anyNumber<From>(random));
    }
    // Tries the incomplete last batch: 20000 arguments fill four batches of 4096 and leave 3616.
    tryAll();
    return own;
  });
  report(name, 0, worst);
}

}  // namespace

// ---- All of them
#define DECLARE(suffix, saturated, rounding, from, to, toType) \
  extern "C" toType __convert_##to##suffix##_##from(from) __asm__("__convert_" #to #suffix "_" #from);
#define TRY(suffix, saturated, rounding, from, to, toType) \
  tryConversion<toType, from>("convert_" #to #suffix "_" #from, __convert_##to##suffix##_##from, saturated, rounding);

// Nothing is rounded between integers, so both names must give the same results; expected()
// ignores the mode for them.
#define INTEGER_WAYS(F, ...) \
  F(_sat, true, FE_TOWARDZERO, __VA_ARGS__) F(_sat_rte, true, FE_TONEAREST, __VA_ARGS__)
// Brings the arguments into the order of DECLARE and TRY: TO_INTEGER(char, i8, F, f32) leads to
// F(_rte, false, FE_TONEAREST, f32, char, i8) and its six siblings.
#define TO_INTEGER(to, toType, F, from) FROM_FLOAT_WAYS(F, from, to, toType)
#define TO_INTEGERS(F, from) INTEGERS(TO_INTEGER, F, from)
#define SATURATED(F, from, to, toType) INTEGER_WAYS(F, from, to, toType)

// Expanded once with DECLARE and once with TRY, so that an entry added here is both declared and
// tried.
#define EVERYTHING(F)                                                                                              \
  TO_INTEGERS(F, f32) TO_INTEGERS(F, f64)                                                                          \
  TO_FLOAT_WAYS(F, f64, float, f32) TO_FLOAT_WAYS(F, i32, float, f32) TO_FLOAT_WAYS(F, u32, float, f32)            \
  TO_FLOAT_WAYS(F, i64, float, f32) TO_FLOAT_WAYS(F, u64, float, f32) TO_FLOAT_WAYS(F, i64, double, f64)           \
  TO_FLOAT_WAYS(F, u64, double, f64)                                                                               \
  SATURATED(F, i8, uchar, u8) SATURATED(F, i8, ulong, u64) SATURATED(F, u8, char, i8) SATURATED(F, i16, char, i8)  \
  SATURATED(F, i16, uint, u32) SATURATED(F, u16, short, i16) SATURATED(F, i32, char, i8)                           \
  SATURATED(F, i32, ushort, u16) SATURATED(F, i32, ulong, u64) SATURATED(F, u32, int, i32)                         \
  SATURATED(F, i64, char, i8) SATURATED(F, i64, uint, u32) SATURATED(F, i64, ulong, u64)                           \
  SATURATED(F, u64, short, i16) SATURATED(F, u64, long, i64)
EVERYTHING(DECLARE)

// ---- Halves
#define HALF_WAYS(F) F(rte, FE_TONEAREST) F(rtz, FE_TOWARDZERO) F(rtp, FE_UPWARD) F(rtn, FE_DOWNWARD)
#define DECLARE_HALF(name, rounding)         \
  extern "C" u16 __half_##name##_f32(float); \
  extern "C" u16 __half_##name##_f64(double);
HALF_WAYS(DECLARE_HALF)
extern "C" float __half_to_f32(u16);

namespace {

// Exact, as a double holds every half. 0x3C00 has exponent 15 and mantissa 0, which gives 1024 *
// 2^-10 = 1; with exponent 0 the leading 1024 is absent and the unit is 2^-24.
double valueOfHalf(u16 h) {
  const int exponent = h >> 10 & 31, mantissa = h & 1023;
  const double size = exponent == 31 ? (mantissa ? NAN : INFINITY)
                      : exponent     ? std::ldexp(1024 + mantissa, exponent - 25)
                                     : std::ldexp(mantissa, -24);
  return h >> 15 ? -size : size;
}

// The half that x becomes, from what rounding to a multiple of the last place gives.
u16 halfOf(double x, int rounding) {
  const u16 sign = std::signbit(x) ? 0x8000 : 0;
  if (x != x) return 0x7E00;
  if (std::isinf(x)) return sign | 0x7C00;
  int exponent;
  std::frexp(x, &exponent);
  // frexp leaves |x| below 2^exponent, and a half has 11 significant bits, so its last place is
  // 2^(exponent - 11), 2^-10 for x = 1, but no finer than 2^-24, the step of the subnormals.
  const int last = std::max(exponent - 11, -24);
  const double scaled = std::ldexp(x, -last);
  const double units = rounding == FE_UPWARD     ? std::ceil(scaled)
                       : rounding == FE_DOWNWARD ? std::floor(scaled)
                       : rounding == FE_TONEAREST ? std::nearbyint(scaled)
                                                  : std::trunc(scaled);
  const double value = std::fabs(std::ldexp(units, last));
  // 65520 is 2047.5 units of 32; to nearest it becomes 2048 units, 65536, and so infinity. A
  // rounding that points toward zero for this sign stops at 0x7BFF, the largest finite half.
  if (value > 65504)
    return sign |
           (rounding == FE_TONEAREST || (rounding == FE_UPWARD && !sign) || (rounding == FE_DOWNWARD && sign) ? 0x7C00
                                                                                                              : 0x7BFF);
  if (value < 0x1p-14) return sign | u16(value * 0x1p24);
  // Rounding may have carried into the next power of two, so the exponent is taken anew: 1.9998 to
  // nearest becomes 2, which gives 0x4000.
  std::frexp(value, &exponent);
  return sign | u16(((exponent + 14) << 10) + (std::ldexp(value, 11 - exponent) - 1024));
}

template <class T>
void tryHalves(const char* name, u16 (*convert)(T), int rounding) {
  if (!isChosen(name)) return;
  report(name, 0, inParallel(256, [=](unsigned part) {
           Worst own;
           std::mt19937_64 random(part);
           const auto one = [&](T x) {
             const u16 got = convert(x), right = halfOf(x, rounding);
             // halfOf() gives one particular NaN, but for a NaN argument whichever NaN `convert`
             // returns is accepted.
             own.add(got == right || (x != x && (got & 0x7FFF) > 0x7C00) ? 0 : INFINITY, x);
           };
           // Floats go by bit pattern. Every other double is a random 64-bit integer times 2^-50
           // to 2^-89, so at most 2^14, which puts many of them where halves are normal, subnormal
           // or just too small.
           if constexpr (sizeof(T) == 4)
             for (u64 bits = part; bits < 1ull << 32; bits += 256 * step) one(fromBits<float>(bits));
           else
             for (int i = 0; i < 200000; ++i)
               one(i % 2 ? anyNumber<double>(random) : std::ldexp(double(random()), -int(random() % 40) - 50));
           return own;
         }));
}

}  // namespace

void tryConversions() {
  EVERYTHING(TRY)
  if (isChosen("half_to_f32")) {
    Worst worst;
    for (u32 h = 0; h < 0x10000; ++h) worst.add(same(__half_to_f32(h), float(valueOfHalf(h))) ? 0 : INFINITY, h);
    report("half_to_f32", 0, worst);
  }
#define TRY_HALF(name, rounding)                             \
  tryHalves("half_" #name "_f32", __half_##name##_f32, rounding); \
  tryHalves("half_" #name "_f64", __half_##name##_f64, rounding);
  HALF_WAYS(TRY_HALF)
}
