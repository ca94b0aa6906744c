// Integer functions, against 128-bit arithmetic: all arguments of 8 bits, random ones of the wider types.
#include <cstdint>
#include <limits>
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
using Wide = __int128;
using UnsignedWide = unsigned __int128;

template <class T>
constexpr int kBits = 8 * sizeof(T);
template <class T>
using Unsigned = std::make_unsigned_t<T>;

// Clamps an exact 128-bit result, which must have been computed without overflow, to the range of
// T.
template <class T>
T inRange(Wide x) {
  const Wide low = std::numeric_limits<T>::min(), high = std::numeric_limits<T>::max();
  return T(x < low ? low : x > high ? high : x);
}
// Two's complement, so that the unsigned 64-bit products fit, too.
template <class T>
T upperHalf(T x, T y) {
  // The shift keeps the sign and rounds down: for i8, -128 * 127 = -16256 gives -64, not -63.
  if (std::is_signed_v<T>) return T(Wide(x) * y >> kBits<T>);
  return T(UnsignedWide(x) * y >> kBits<T>);
}
// Signed sums fit in Wide, as |x * y| is at most 2^126; unsigned 64-bit ones may not, hence the
// second way. For u8, 255 * 2 + 10 = 520 becomes 255.
template <class T>
T saturatedProduct(T x, T y, T z) {
  if (std::is_signed_v<T>) return inRange<T>(Wide(x) * y + z);
  const UnsignedWide sum = UnsignedWide(x) * y + z;  // at most 2^128 - 2^64
  return sum > std::numeric_limits<T>::max() ? std::numeric_limits<T>::max() : T(sum);
}

// name, result, what is right
#define FUNCTIONS(F, T)                                                                                        \
  F(T, abs, Unsigned<T>, Unsigned<T>(x < 0 ? -Wide(x) : Wide(x)), (T), (x))                                    \
  F(T, abs_diff, Unsigned<T>, Unsigned<T>(x > y ? Wide(x) - y : Wide(y) - x), (T, T), (x, y))                  \
  F(T, add_sat, T, inRange<T>(Wide(x) + y), (T, T), (x, y))                                                    \
  F(T, sub_sat, T, inRange<T>(Wide(x) - y), (T, T), (x, y))                                                    \
  F(T, hadd, T, T((Wide(x) + y) >> 1), (T, T), (x, y))                                                         \
  F(T, rhadd, T, T((Wide(x) + y + 1) >> 1), (T, T), (x, y))                                                    \
  F(T, mul_hi, T, upperHalf(x, y), (T, T), (x, y))                                                             \
  F(T, mad_hi, T, T(Unsigned<T>(upperHalf(x, y)) + Unsigned<T>(z)), (T, T, T), (x, y, z))                      \
  F(T, mad_sat, T, saturatedProduct(x, y, z), (T, T, T), (x, y, z))                                            \
  F(T, max, T, x > y ? x : y, (T, T), (x, y))                                                                  \
  F(T, min, T, x < y ? x : y, (T, T), (x, y))                                                                  \
  F(T, rotate, T, T(UnsignedWide(Unsigned<T>(x)) << (y & (kBits<T> - 1)) |                                     \
                    UnsignedWide(Unsigned<T>(x)) >> (kBits<T> - (y & (kBits<T> - 1)))), (T, T), (x, y))        \
  F(T, clz, T, x ? T(__builtin_clzll(Unsigned<T>(x)) - (64 - kBits<T>)) : T(kBits<T>), (T), (x))               \
  F(T, ctz, T, T(x ? __builtin_ctzll(x) : kBits<T>), (T), (x))                                                 \
  F(T, popcount, T, T(__builtin_popcountll(Unsigned<T>(x))), (T), (x))

// The alias serves both as the type and as the ending of the symbol, so it cannot be renamed
// freely. clz and popcount go through Unsigned<T>, because widening a negative number to 64 bits
// would add ones: popcount of the i8 -1 is 8, not 64. clz of the u8 1 is 63 - 56 = 7.
#define TYPES(F) \
  FUNCTIONS(F, i8) FUNCTIONS(F, u8) FUNCTIONS(F, i16) FUNCTIONS(F, u16) FUNCTIONS(F, i32) FUNCTIONS(F, u32) \
  FUNCTIONS(F, i64) FUNCTIONS(F, u64)

}  // namespace

// Parameter and argument lists travel in their parentheses as one macro argument each, so
// functions of one, two or three arguments share this macro.
#define DECLARE(T, name, result, right, parameters, arguments) \
  extern "C" result __##name##_##T parameters __asm__("__" #name "_" #T);
TYPES(DECLARE)

template <class T, class Try>
static void tryIntegers(const std::string& name, Try same) {
  if (!isChosen(name)) return;
  Worst worst;
  std::mt19937_64 random(1);
  // 64-bit arguments may lose their low digits in the doubles that Worst keeps; the comparison
  // itself is done on the integers.
  const auto one = [&](T x, T y, T z) { worst.add(same(x, y, z) ? 0 : INFINITY, double(x), double(y), true); };
  // For 8 bits the low byte of i is x and the next one is y, which covers all 65536 pairs, with
  // one random z for each.
  if (sizeof(T) == 1)
    for (int i = 0; i < 65536; ++i) one(T(i), T(i >> 8), T(random()));
  else
    for (int i = 0; i < 200000; ++i) one(anyNumber<T>(random), anyNumber<T>(random), anyNumber<T>(random));
  report(name, 0, worst);
}

void tryIntegers() {
// `right` is an expression over x, y and z, calculated wide and then cut to the width of the
// result: rotate of the u8 0x81 by 1 computes 0x102 | 1 = 0x103 and keeps 0x03.
#define TRY(T, name, result, right, parameters, arguments)                          \
  tryIntegers<T>(#name "_" #T, [](T x, [[maybe_unused]] T y, [[maybe_unused]] T z) { \
    return __##name##_##T arguments == result(right);                               \
  });
  TYPES(TRY)
}
