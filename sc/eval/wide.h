// Unsigned integers of 128 bits, as far as float arithmetic needs them. Shifts are by 0 to 127.
#pragma once

#include <stdint.h>

namespace sc {

// Two 64-bit halves act as one number: the operators pass carries, borrows and shifted bits
// between them, and sums wrap modulo 2^128. Integers widen implicitly, but narrowing must be
// written out.
struct Wide {
  uint64_t low = 0, high = 0;

  constexpr Wide() {}
  constexpr Wide(uint64_t value) : low(value) {}
  // The upper half comes first here, though `low` is the first field.
  constexpr Wide(uint64_t h, uint64_t l) : low(l), high(h) {}
  explicit constexpr operator uint64_t() const { return low; }
  explicit constexpr operator bool() const { return low | high; }

  static Wide Product(uint64_t a, uint64_t b) {
    uint64_t a0 = uint32_t(a), a1 = a >> 32, b0 = uint32_t(b), b1 = b >> 32;
    // Neither sum overflows: at most (2^32 - 1)^2 + 2^32 - 1 = 2^64 - 2^32.
    uint64_t low = a0 * b0, middle = a1 * b0 + (low >> 32), cross = a0 * b1 + uint32_t(middle);
    return {a1 * b1 + (middle >> 32) + (cross >> 32), cross << 32 | uint32_t(low)};
  }
  // Zero is tested apart, as __builtin_clzll is undefined for it.
  int Bits() const { return high ? 128 - __builtin_clzll(high) : low ? 64 - __builtin_clzll(low) : 0; }
};

inline Wide operator<<(Wide x, int n) {
  // Otherwise x.low would be shifted by 64, which is undefined.
  if (n == 0) return x;
  return n < 64 ? Wide(x.high << n | x.low >> (64 - n), x.low << n) : Wide(x.low << (n - 64), 0);
}
inline Wide operator>>(Wide x, int n) {
  if (n == 0) return x;
  return n < 64 ? Wide(x.high >> n, x.low >> n | x.high << (64 - n)) : Wide(0, x.high >> (n - 64));
}
// The low sum is below a.low just when it wrapped: that's the carry.
inline Wide operator+(Wide a, Wide b) { return {a.high + b.high + (a.low + b.low < a.low), a.low + b.low}; }
// Wide(1, 0) - 1 borrows: high becomes 0, low all ones.
inline Wide operator-(Wide a, Wide b) { return {a.high - b.high - (a.low < b.low), a.low - b.low}; }
inline Wide operator&(Wide a, Wide b) { return {a.high & b.high, a.low & b.low}; }
inline bool operator==(Wide a, Wide b) { return a.low == b.low && a.high == b.high; }
inline bool operator!=(Wide a, Wide b) { return !(a == b); }
inline bool operator<(Wide a, Wide b) { return a.high < b.high || (a.high == b.high && a.low < b.low); }
inline bool operator>(Wide a, Wide b) { return b < a; }

}  // namespace sc
