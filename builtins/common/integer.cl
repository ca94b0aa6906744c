// Integer functions, element by element: 8 to 64 bits, signed and unsigned. Nothing here traps or is undefined:
// sums wrap, shifts stay below the width.
#include "opencl/per_element.h"

#define SIGN_BIT(t) (sizeof(t) * 8 - 1)
#define LOWEST(t) ((t)((UNSIGNED(t))1 << SIGN_BIT(t)))  // of a signed type
#define HIGHEST(t) ((t)~LOWEST(t))

INLINE uchar leadingZeros(uchar x) { return x ? __builtin_clz(x) - 24 : 8; }
INLINE ushort leadingZeros(ushort x) { return x ? __builtin_clz(x) - 16 : 16; }
INLINE uint leadingZeros(uint x) { return x ? __builtin_clz(x) : 32; }
INLINE ulong leadingZeros(ulong x) { return x ? __builtin_clzl(x) : 64; }

// The upper half of a product.
#define HIGH_HALF(t) \
  INLINE t highHalf(t x, t y) { return (WIDER(t))x * y >> (sizeof(t) * 8); }
HIGH_HALF(char) HIGH_HALF(uchar) HIGH_HALF(short) HIGH_HALF(ushort) HIGH_HALF(int) HIGH_HALF(uint)
INLINE ulong highHalf(ulong x, ulong y) {
  const ulong xLow = (uint)x, xHigh = x >> 32, yLow = (uint)y, yHigh = y >> 32;
  const ulong middle = xHigh * yLow + (xLow * yLow >> 32);
  return xHigh * yHigh + (middle >> 32) + (xLow * yHigh + (uint)middle >> 32);
}
INLINE long highHalf(long x, long y) {  // a negative factor counts 2^64 too much
  return highHalf((ulong)x, (ulong)y) - (x < 0 ? (ulong)y : 0) - (y < 0 ? (ulong)x : 0);
}

// Kept in the range of the type.
#define SIGNED_SUMS(t)                                            \
  INLINE t addInRange(t x, t y) {                                 \
    const t sum = (UNSIGNED(t))x + (UNSIGNED(t))y;                \
    const t atEnd = (x >> SIGN_BIT(t)) ^ HIGHEST(t);              \
    return ((x ^ sum) & (y ^ sum)) < 0 ? atEnd : sum;             \
  }                                                               \
  INLINE t subtractInRange(t x, t y) {                            \
    const t difference = (UNSIGNED(t))x - (UNSIGNED(t))y;         \
    const t atEnd = (x >> SIGN_BIT(t)) ^ HIGHEST(t);              \
    return ((x ^ y) & (x ^ difference)) < 0 ? atEnd : difference; \
  }
#define UNSIGNED_SUMS(t)                        \
  INLINE t addInRange(t x, t y) {               \
    const t sum = x + y;                        \
    return sum < x ? (t)~(t)0 : sum;            \
  }                                             \
  INLINE t subtractInRange(t x, t y) { return x > y ? x - y : 0; }
SIGNED_SUMS(char) SIGNED_SUMS(short) SIGNED_SUMS(int) SIGNED_SUMS(long)
UNSIGNED_SUMS(uchar) UNSIGNED_SUMS(ushort) UNSIGNED_SUMS(uint) UNSIGNED_SUMS(ulong)

#define PRODUCT_IN_RANGE(t, lowest, highest)                               \
  INLINE t multiplyAddInRange(t x, t y, t z) {                             \
    const WIDER(t) sum = (WIDER(t))x * y + z;                              \
    return sum < lowest ? (t)lowest : sum > highest ? (t)highest : (t)sum; \
  }
PRODUCT_IN_RANGE(char, -0x80, 0x7F)
PRODUCT_IN_RANGE(uchar, 0, 0xFF)
PRODUCT_IN_RANGE(short, -0x8000, 0x7FFF)
PRODUCT_IN_RANGE(int, -0x80000000l, 0x7FFFFFFFl)
INLINE ushort multiplyAddInRange(ushort x, ushort y, ushort z) {  // C would multiply as int
  const uint sum = (uint)x * y + z;
  return sum > 0xFFFF ? 0xFFFF : sum;
}
INLINE uint multiplyAddInRange(uint x, uint y, uint z) {
  const ulong sum = (ulong)x * y + z;
  return sum > 0xFFFFFFFF ? 0xFFFFFFFF : sum;
}
INLINE ulong multiplyAddInRange(ulong x, ulong y, ulong z) {
  return highHalf(x, y) ? ~0ul : addInRange(x * y, z);
}
INLINE long multiplyAddInRange(long x, long y, long z) {  // in 128 bits
  const ulong low = (ulong)x * y, sum = low + z;
  const long high = highHalf(x, y) + (z >> 63) + (sum < low);
  return high == (long)sum >> 63 ? (long)sum : (high >> 63) ^ HIGHEST(long);
}

#define INTEGER_FUNCTIONS(t, c)                                                                          \
  CONST UNSIGNED(t) __abs_##c(t x) { return x < 0 ? -(UNSIGNED(t))x : (UNSIGNED(t))x; }                  \
  CONST UNSIGNED(t) __abs_diff_##c(t x, t y) {                                                           \
    return x > y ? (UNSIGNED(t))x - (UNSIGNED(t))y : (UNSIGNED(t))y - (UNSIGNED(t))x;                    \
  }                                                                                                      \
  CONST t __add_sat_##c(t x, t y) { return addInRange(x, y); }                                           \
  CONST t __sub_sat_##c(t x, t y) { return subtractInRange(x, y); }                                      \
  CONST t __hadd_##c(t x, t y) { return (x & y) + ((x ^ y) >> 1); }                                      \
  CONST t __rhadd_##c(t x, t y) { return (x | y) - ((x ^ y) >> 1); }                                     \
  CONST t __mul_hi_##c(t x, t y) { return highHalf(x, y); }                                              \
  CONST t __mad_hi_##c(t x, t y, t z) { return (UNSIGNED(t))highHalf(x, y) + (UNSIGNED(t))z; }           \
  CONST t __mad_sat_##c(t x, t y, t z) { return multiplyAddInRange(x, y, z); }                           \
  CONST t __clz_##c(t x) { return leadingZeros((UNSIGNED(t))x); }                                        \
  CONST t __ctz_##c(t x) { return x ? __builtin_ctzl((UNSIGNED(t))x) : SIGN_BIT(t) + 1; }                \
  CONST t __popcount_##c(t x) { return __builtin_popcountl((UNSIGNED(t))x); }                            \
  CONST t __popcnt_##c(t x) { return __popcount_##c(x); }                                                \
  CONST t __rotate_##c(t x, t bits) {                                                                    \
    const UNSIGNED(t) u = x;                                                                             \
    return u << (bits & SIGN_BIT(t)) | u >> (-(UNSIGNED(t))bits & SIGN_BIT(t));                          \
  }
INTEGER_TYPES(INTEGER_FUNCTIONS)
INTEGER_TYPES(INTEGERS_PER_ELEMENT)

#define UPSAMPLE(t, c) \
  CONST WIDER(t) __upsample_##c(t high, UNSIGNED(t) low) { return (UNSIGNED(WIDER(t)))high << sizeof(t) * 8 | low; }
UPSAMPLE(char, i8) UPSAMPLE(uchar, u8) UPSAMPLE(short, i16) UPSAMPLE(ushort, u16) UPSAMPLE(int, i32) UPSAMPLE(uint, u32)

// Arguments have at most 24 bits, but the processors here multiply 32 as fast.
#define MULTIPLY24(t, c)                                                      \
  CONST t __mul24_##c(t x, t y) { return (uint)x * (uint)y; }                 \
  CONST t __mad24_##c(t x, t y, t z) { return (uint)x * (uint)y + (uint)z; }
MULTIPLY24(int, i32) MULTIPLY24(uint, u32)
