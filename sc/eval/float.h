// Floating-point arithmetic on bit patterns, with the chip's rules for rounding, denormals and NaNs.
//
// Host arithmetic isn't used: the library runs in processes that may round or flush as they like.
//
//     Float32::Add(0x3F800000, 0x3F800000, rules)          0x40000000
//     Float16::Fma(a, b, c, {.round = RoundUp})            a * b + c, rounded once
#pragma once

#include "sc/eval/wide.h"

namespace sc {

enum RoundMode : uint8_t { RoundNone, RoundNearestEven, RoundUp, RoundDown, RoundToZero };   // None: cuts off

struct FloatRules {
  uint8_t round = RoundNearestEven;
  bool denormIn = true, denormOut = true;   // kept; otherwise they become zeros of their sign
  bool ieee = false;                        // signaling NaNs become quiet
  bool overflowToMax = false;               // instead of infinity
};

template <int kExponentBits, int kFractionBits>
class Float {
 public:
  static constexpr uint64_t kSign = uint64_t(1) << (kExponentBits + kFractionBits);
  static constexpr uint64_t kFraction = (uint64_t(1) << kFractionBits) - 1, kHidden = kFraction + 1;
  static constexpr uint64_t kInfinity = ((uint64_t(1) << kExponentBits) - 1) << kFractionBits;
  static constexpr uint64_t kQuiet = kHidden >> 1, kDefaultNaN = kSign | kInfinity | kQuiet;
  static constexpr uint64_t kMax = kInfinity - 1;
  static constexpr int kBias = (1 << (kExponentBits - 1)) - 1, kTop = 2 * kBias + 1;
  static constexpr uint64_t kOne = uint64_t(kBias) << kFractionBits;

  static uint64_t SignOf(uint64_t x) { return x & kSign; }
  static uint64_t Magnitude(uint64_t x) { return x & (kSign - 1); }
  static int Exponent(uint64_t x) { return Magnitude(x) >> kFractionBits; }          // biased
  static bool IsNaN(uint64_t x) { return Magnitude(x) > kInfinity; }
  static bool IsSignalingNaN(uint64_t x) { return IsNaN(x) && !(x & kQuiet); }
  static bool IsInfinity(uint64_t x) { return Magnitude(x) == kInfinity; }
  static bool IsZero(uint64_t x) { return Magnitude(x) == 0; }
  static bool IsDenormal(uint64_t x) { return Exponent(x) == 0 && !IsZero(x); }
  static bool IsFinite(uint64_t x) { return Magnitude(x) < kInfinity; }

  // An operand as the arithmetic sees it.
  static uint64_t Input(uint64_t x, const FloatRules& r) {
    if (IsDenormal(x) && !r.denormIn) return SignOf(x);
    return IsSignalingNaN(x) && r.ieee ? x | kQuiet : x;
  }
  static uint64_t Output(uint64_t x, const FloatRules& r) { return IsDenormal(x) && !r.denormOut ? SignOf(x) : x; }

  // A finite number that isn't zero: significand * 2^exponent, with the significand's top bit at kFractionBits.
  struct Parts {
    uint64_t significand;
    int exponent;
  };
  static Parts Split(uint64_t x) {
    uint64_t significand = x & kFraction;
    int exponent = Exponent(x);
    if (exponent) {
      significand |= kHidden;
    } else {
      exponent = 1;
      while (!(significand & kHidden)) significand <<= 1, --exponent;
    }
    return {significand, exponent - kBias - kFractionBits};
  }

  // The number significand * 2^exponent, and a bit more when `sticky` is set, rounded. The significand isn't zero; with
  // a sticky bit it has some bits more than the result.
  static uint64_t Pack(bool negative, Wide significand, int exponent, bool sticky, const FloatRules& r) {
    uint64_t sign = negative ? kSign : 0;
    int width = significand.Bits(), shift = width - kFractionBits - 1;
    Wide rounded = RoundShift(significand, shift, sticky, negative, r.round);
    int top = exponent + width - 1 + (uint64_t(rounded) >> (kFractionBits + 1) != 0);  // of the result, unbiased
    if (top < 1 - kBias) {
      // It may become the smallest normal number. Where denormals are flushed, only halves do.
      if (!r.denormOut && kFractionBits != 10) return sign;
      rounded = RoundShift(significand, 1 - kBias - kFractionBits - exponent, sticky, negative, r.round);
      return Output(sign | uint64_t(rounded), r);
    }
    if (top > kBias) {
      bool max = r.round == RoundToZero || (r.round == RoundUp && negative) || (r.round == RoundDown && !negative) ||
                 r.overflowToMax;
      return sign | (max ? kMax : kInfinity);
    }
    uint64_t fraction = uint64_t(rounded) >> (kFractionBits + 1) ? 0 : uint64_t(rounded) & kFraction;
    return sign | uint64_t(top + kBias) << kFractionBits | fraction;
  }

  // a * b + c, rounded once, times 2^scale. zeroWins: zero times anything is zero.
  static uint64_t Fma(uint64_t a, uint64_t b, uint64_t c, const FloatRules& r, int scale = 0, bool zeroWins = false) {
    a = Input(a, r), b = Input(b, r), c = Input(c, r);
    bool zero = IsZero(a) || IsZero(b);
    if (!(zeroWins && zero)) {
      if (IsNaN(a)) return a;
      if (IsNaN(b)) return b;
      if (zero && (IsInfinity(a) || IsInfinity(b))) return kDefaultNaN;
    }
    if (IsNaN(c)) return c;
    bool negative = SignOf(a ^ b);
    uint64_t sign = SignOf(a ^ b);
    if (!zero && (IsInfinity(a) || IsInfinity(b)))
      return IsInfinity(c) && SignOf(c) != sign ? kDefaultNaN : sign | kInfinity;
    if (IsInfinity(c)) return c;
    if (zero) {
      if (!IsZero(c)) return Scale(c, scale, r);
      return sign == SignOf(c) ? sign : r.round == RoundDown ? kSign : 0;
    }
    Parts x = Split(a), y = Split(b);
    Wide product = Wide::Product(x.significand, y.significand);
    int exponent = x.exponent + y.exponent;
    if (IsZero(c)) return Pack(negative, product, exponent + scale, false, r);

    // Both with the larger one's top bit at bit 125. What is lost of the smaller one is far below its result.
    Parts z = Split(c);
    bool cNegative = SignOf(c);
    int topP = exponent + product.Bits(), topC = z.exponent + kFractionBits + 1;
    int base = (topP > topC ? topP : topC) - 126;
    bool stickyP = false, stickyC = false;
    Wide p = Align(product, exponent - base, &stickyP), q = Align(z.significand, z.exponent - base, &stickyC);
    bool sticky = stickyP || stickyC;
    if (negative == cNegative) return Pack(negative, p + q, base + scale, sticky, r);
    if (p == q && !sticky) return r.round == RoundDown ? kSign : 0;
    if (p < q) {
      Wide t = p;
      p = q, q = t;
      negative = cNegative;
    }
    return Pack(negative, p - q - Wide(sticky), base + scale, sticky, r);
  }

  static uint64_t Add(uint64_t a, uint64_t b, const FloatRules& r) { return Fma(a, kOne, b, r); }
  static uint64_t Sub(uint64_t a, uint64_t b, const FloatRules& r) { return Add(a, IsNaN(b) ? b : b ^ kSign, r); }
  // The sign is the product's, also of a zero.
  static uint64_t Mul(uint64_t a, uint64_t b, const FloatRules& r) {
    return Fma(a, b, SignOf(a ^ b), r);
  }

  // x * 2^n
  static uint64_t Scale(uint64_t x, int n, const FloatRules& r) {
    x = Input(x, r);
    if (!IsFinite(x) || IsZero(x)) return x;
    Parts p = Split(x);
    return Pack(SignOf(x), p.significand, p.exponent + n, false, r);
  }

  // To an integral value.
  static uint64_t Round(uint64_t x, uint8_t mode, const FloatRules& r) {
    x = Input(x, r);
    if (IsZero(x) || Exponent(x) >= kBias + kFractionBits) return x;
    Parts p = Split(x);
    Wide whole = RoundShift(p.significand, -p.exponent, false, SignOf(x), mode);
    return whole ? Pack(SignOf(x), whole, 0, false, {}) : SignOf(x);
  }

  static uint64_t Sqrt(uint64_t x, const FloatRules& r) {   // of a positive number
    Parts p = Split(x);
    int shift = kFractionBits + 6;                      // room for rounding
    if ((p.exponent - shift) & 1) ++shift;
    Wide square = Wide(p.significand) << shift;
    uint64_t root = 0;
    for (uint64_t bit = uint64_t(1) << 62; bit; bit >>= 1)
      if (!(Wide::Product(root | bit, root | bit) > square)) root |= bit;
    return Pack(false, root, (p.exponent - shift) / 2, Wide::Product(root, root) != square, r);
  }

  // An integer, times 2^exponent.
  static uint64_t FromInteger(uint64_t magnitude, bool negative, const FloatRules& r, int exponent = 0) {
    return magnitude ? Pack(negative, magnitude, exponent, false, r) : 0;
  }
  // Toward zero, held between the limits; a NaN gives 0.
  static int64_t ToInteger(uint64_t x, int64_t least, uint64_t most) {
    if (IsNaN(x) || Exponent(x) < kBias) return 0;
    int shift = Exponent(x) - kBias - kFractionBits;
    uint64_t magnitude = (x & kFraction) | kHidden;
    bool tooLarge = shift > 63 - kFractionBits;
    if (!tooLarge) magnitude = shift >= 0 ? magnitude << shift : magnitude >> -shift;
    if (!SignOf(x)) return tooLarge || magnitude > most ? most : magnitude;
    return tooLarge || magnitude > uint64_t(0) - uint64_t(least) ? least : -int64_t(magnitude);
  }

  enum Order { Less, Equal, Greater, Unordered };
  static Order Compare(uint64_t a, uint64_t b, const FloatRules& r) {
    a = Input(a, r), b = Input(b, r);
    if (IsNaN(a) || IsNaN(b)) return Unordered;
    int64_t x = Magnitude(a), y = Magnitude(b);
    if (SignOf(a)) x = -x;
    if (SignOf(b)) y = -y;
    return x < y ? Less : x > y ? Greater : Equal;
  }

 private:
  static Wide Align(Wide x, int shift, bool* sticky) {
    if (shift >= 0) return x << shift;
    if (shift <= -128) return *sticky = true, 0;
    *sticky = bool(x & ((Wide(1) << -shift) - 1));
    return x >> -shift;
  }
  static Wide RoundShift(Wide x, int shift, bool sticky, bool negative, uint8_t round) {
    if (shift <= 0) return x << -shift;
    if (shift > 127) sticky = true, x = 0, shift = 1;
    Wide cut = x & ((Wide(1) << shift) - 1), half = Wide(1) << (shift - 1), result = x >> shift;
    switch (round) {
      case RoundNearestEven: return result + Wide(cut > half || (cut == half && (sticky || (result.low & 1))));
      case RoundUp: return result + Wide(!negative && (cut || sticky));
      case RoundDown: return result + Wide(negative && (cut || sticky));
    }
    return result;
  }
};

using Float16 = Float<5, 10>;
using Float32 = Float<8, 23>;
using Float64 = Float<11, 52>;

// From one format to another. A NaN keeps the bits that fit.
template <class To, class From>
uint64_t ConvertFloat(uint64_t x, const FloatRules& from, const FloatRules& to) {
  x = From::Input(x, from);
  uint64_t sign = From::SignOf(x) ? To::kSign : 0;
  if (From::IsInfinity(x)) return sign | To::kInfinity;
  if (From::IsZero(x)) return sign;
  if (From::IsNaN(x)) {
    constexpr int shift = __builtin_ctzll(To::kHidden) - __builtin_ctzll(From::kHidden);
    uint64_t fraction = x & From::kFraction;
    if (shift >= 0) return sign | To::kInfinity | fraction << (shift & 63);
    return sign | To::kInfinity | To::kQuiet | fraction >> (-shift & 63);
  }
  auto parts = From::Split(x);
  return To::Pack(sign, parts.significand, parts.exponent, false, to);
}

}  // namespace sc
