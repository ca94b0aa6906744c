// Floats. The chip approximates reciprocals, roots, logarithms, powers and sines with tables of its own: those are
// evaluated where the result is exact or special, and else not at all.
#include <algorithm>

#include "sc/eval/vector.h"
#include "sc/target/hw_tables.h"

namespace sc {

using namespace op;

namespace {

// Negates as unsigned, which is defined even for INT64_MIN. Float conversions take the magnitude
// and the sign apart.
uint64_t MagnitudeOf(int64_t x) { return x < 0 ? -uint64_t(x) : x; }

// ---- After the operation

template <class F>
uint64_t Clamp(uint64_t x) {
  // NaNs and everything with the sign set, -0 included, become +0.
  if (F::IsNaN(x) || F::SignOf(x)) return 0;
  // Bit patterns of positive floats order like their values, so an integer comparison is enough;
  // infinity becomes one.
  return x > F::kOne ? F::kOne : x;
}

// Scaling works only in the modes that flush results.
template <class F>
uint64_t Finish(uint64_t x, const SCOperation& o, const FloatRules& r) {
  // The modifier is a power of two. Halves aren't scaled, nor is anything in IEEE mode. A case
  // that changes its rules to flush results thereby also enables the scaling.
  if (o.outputModifier && !r.ieee && !r.denormOut && F::kOne != Float16::kOne) {
    // Zeros and denormals both end as +0, so a negative zero loses its sign here.
    if (F::Exponent(x) == 0) x = 0;
    else x = F::Scale(x, o.outputModifier, r);
  }
  // The clamp comes last: 0.75 doubled is 1.5 and then held at 1.
  return o.clamp ? Clamp<F>(x) : x;
}

// ---- Operations of all sizes

template <class F>
uint64_t Fract(uint64_t x, const FloatRules& r) {
  x = F::Input(x, r);
  // Infinity minus its own floor has no value.
  if (F::IsInfinity(x)) return F::kDefaultNaN;
  if (F::IsNaN(x)) return x;
  uint64_t rest = F::Sub(x, F::Round(x, RoundDown, r), r);
  // Whole numbers give +0 whatever the sign of x.
  if (F::IsZero(rest)) return 0;
  // For -2^-30 as a single float, the floor is -1 and the difference rounds to 1 when rounding to
  // nearest. One less in the bit pattern is the largest number below one, so the result stays
  // under one.
  return rest >= F::kOne ? F::kOne - 1 : rest;           // it may have been rounded up
}

// Picks one of the operands and does no arithmetic on it. In IEEE mode a signaling NaN wins, made
// quiet; otherwise a NaN gives way to the other operand.
template <class F>
uint64_t MinMax(uint64_t a, uint64_t b, bool max, const FloatRules& r, bool flushes) {
  if (r.ieee && F::IsSignalingNaN(a)) return a | F::kQuiet;
  if (r.ieee && F::IsSignalingNaN(b)) return b | F::kQuiet;
  uint64_t x = F::Input(a, r), y = F::Input(b, r);
  // The comparison below uses the flushed values in either case; this decides whether the returned
  // operand is flushed too.
  if (flushes) a = x, b = y;
  // With two NaNs this returns a, which is then the NaN result.
  if (F::IsNaN(b)) return a;
  if (F::IsNaN(a)) return b;
  // Signs decide before the comparison, which would call the two zeros equal: the maximum of -0
  // and +0 is +0 in either order.
  if (F::SignOf(a) != F::SignOf(b)) return (F::SignOf(a) != 0) == max ? b : a;
  auto order = F::Compare(x, y, r);
  // Equal operands can still differ in their bits, when denormals are flushed for the comparison
  // alone. Then a maximum takes a outside IEEE mode and b within it; a minimum takes b.
  if (max) return order == F::Greater || (order == F::Equal && !r.ieee) ? a : b;
  return order == F::Less ? a : b;
}

// Chained, so among numbers and quiet NaNs a number comes out if there is one.
template <class F>
uint64_t MinMax3(uint64_t a, uint64_t b, uint64_t c, bool max, const FloatRules& r, bool flushes) {
  return MinMax<F>(MinMax<F>(a, b, max, r, flushes), c, max, r, flushes);
}

// Finds the largest and the smallest and returns the operand that is neither, matching them by
// their bits.
template <class F>
uint64_t Med3(uint64_t a, uint64_t b, uint64_t c, const FloatRules& r, bool flushes) {
  uint64_t most = MinMax3<F>(a, b, c, true, r, flushes), least = MinMax3<F>(a, b, c, false, r, flushes);
  // With a NaN among them there is no middle; the minimum of the others stands in.
  if (F::IsNaN(a) || F::IsNaN(b) || F::IsNaN(c)) return least;
  // MinMax3 returned flushed operands in this case, so a denormal would match neither result
  // unless it is flushed here as well.
  if (flushes) a = F::Input(a, r), b = F::Input(b, r), c = F::Input(c, r);
  // For 3, 1, 2 the largest is a and the smallest b, so c is left. Duplicates work too: 3, 3, 1
  // has a as the largest and c as the smallest, and gives b.
  if (most == a) return least == b ? c : b;
  if (most == b) return least == a ? c : a;
  return least == a ? b : a;
}

// The fraction of x with an exponent that puts it in [0.5, 1). Together with ExponentOf, 6 splits
// into 0.75 and 3.
template <class F>
uint64_t MantissaOf(uint64_t x, const FloatRules& r) {
  x = F::Input(x, r);
  if (F::IsZero(x) || F::IsNaN(x)) return x;
  // Halves hand infinity through; the larger sizes make it a NaN.
  if (F::IsInfinity(x)) return F::kOne == Float16::kOne ? x : F::kDefaultNaN;
  // Counting the zeros below kHidden gives the number of fraction bits, and so the place of the
  // exponent field.
  return F::SignOf(x) | uint64_t(F::kBias - 1) << __builtin_ctzll(F::kHidden) |
         (F::Split(x).significand & F::kFraction);
}

// The power of two that belongs to MantissaOf's result. For 6 as a single float the significand is
// 0xC00000 with exponent -21, and -21 + 23 + 1 = 3.
template <class F>
uint32_t ExponentOf(uint64_t x, const FloatRules& r) {
  x = F::Input(x, r);
  if (F::IsZero(x)) return 0;
  // Infinities and NaNs have no exponent: halves report 0, the others -1.
  if (!F::IsFinite(x)) return F::kOne == Float16::kOne ? 0 : -1;
  return F::Split(x).exponent + __builtin_ctzll(F::kHidden) + 1;
}

// ---- Division in steps: the operands scaled into a safe range, an approximation made better, the result put right.

// Scales a, which is the denominator b or the numerator c. cond: the quotient must be scaled back.
template <class F>
uint64_t DivScale(uint64_t a, uint64_t b, uint64_t c, const FloatRules& r, bool* cond) {
  constexpr bool kDouble = F::kOne == Float64::kOne;
  constexpr int kFar = kDouble ? 768 : 96, kNear = kDouble ? -767 : -95, kLarge = kDouble ? 2045 : 253;
  constexpr int kTiny = kDouble ? 53 : 24, kScale = kDouble ? 128 : 64;
  // a is flushed like b and c, because it is compared with b further down to tell which of the two
  // it is.
  a = F::Input(a, r), b = F::Input(b, r), c = F::Input(c, r);
  // A zero on either side gives a NaN here; DivFixup looks at the operands again and supplies the
  // real result.
  if (F::IsZero(b) || F::IsZero(c)) return F::kDefaultNaN;
  // Differences of the exponent fields estimate the size of the quotient without dividing.
  int distance = F::Exponent(c) - F::Exponent(b), exponent = F::Exponent(b), scale;
  if (distance >= kFar) {
    *cond = true;
    // The quotient could overflow, so the denominator alone grows. For 2^100 / 1 the distance is
    // 100: the denominator becomes 2^64, the steps work on 2^36, and V_DIV_FMAS_F32 multiplies by
    // 2^64 again.
    scale = a == b ? kScale : 0;
  } else if (exponent == 0) {
    // A denormal denominator: both operands are scaled alike, so the quotient is unchanged and
    // cond isn't set.
    scale = kScale;
  } else if (exponent < kLarge) {
    *cond = distance < kNear;
    // A quotient that could underflow is lifted by scaling the numerator alone. Otherwise both are
    // scaled, and just when the numerator is so small that the steps would lose bits.
    scale = *cond ? a == b ? 0 : kScale : F::Exponent(c) <= kTiny ? kScale : 0;
  } else {
    *cond = distance < kNear;
    // A denominator near the top, whose reciprocal would be too small. Both are scaled down, or
    // the denominator alone when the quotient is tiny too, which makes the quotient larger and
    // needs scaling back.
    scale = !*cond || a == b ? -kScale : 0;
  }
  return F::Scale(a, scale, r);
}

// a is the quotient from the earlier steps, b the denominator and c the numerator. Special
// operands are decided from b and c alone, because the steps may have made anything of them.
template <class F>
uint64_t DivFixup(uint64_t a, uint64_t b, uint64_t c, const FloatRules& r) {
  b = F::Input(b, r), c = F::Input(c, r);
  bool negative = F::SignOf(b ^ c);
  // The sign comes from the operands, and the one that a carries is dropped.
  uint64_t sign = F::SignOf(b ^ c);
  // When both are NaNs the numerator's is returned.
  if (F::IsNaN(c)) return c;
  if (F::IsNaN(b)) return b;
  // These two have to be caught before the lines below, each of which would match one of the
  // operands.
  if ((F::IsZero(b) && F::IsZero(c)) || (F::IsInfinity(b) && F::IsInfinity(c))) return F::kDefaultNaN;
  if (F::IsZero(b) || F::IsInfinity(c)) return sign | F::kInfinity;
  if (F::IsInfinity(b) || F::IsZero(c)) return sign;
  constexpr int kUnderflow = F::kOne == Float64::kOne ? -1075 : -150;
  // The smallest denormal single is 2^-149. A distance below -150 means a quotient under 2^-150,
  // less than half of it, so nothing but the rounding direction matters.
  if (F::kOne != Float16::kOne && F::Exponent(c) - F::Exponent(b) < kUnderflow) {
    bool up = r.round == (negative ? RoundDown : RoundUp);
    // Rounding away from zero gives the smallest denormal, whose pattern is 1, if results may be
    // denormal; otherwise it is a zero with the sign.
    return sign | (up && r.denormOut);
  }
  if (F::IsFinite(a)) return F::Output(sign | F::Magnitude(a), F::kOne == Float64::kOne ? r : FloatRules());
  // The operands were ordinary but the steps left no finite number, so it is taken as an overflow.
  // Rounding towards zero, from either side, stops at the largest finite value.
  bool max = r.round == RoundToZero || r.round == (negative ? RoundUp : RoundDown) || r.overflowToMax;
  return sign | (max ? F::kMax : F::kInfinity);
}

// ---- Conversions

uint32_t ToNorm16(uint32_t x, bool isSigned, const FloatRules& r) {
  // Exactly: a half is rounded away from zero.
  uint32_t most = isSigned ? 32767 : 65535;
  // Flushed first, so a denormal is caught as a zero below if the mode says so.
  x = Float32::Input(x, r);
  bool negative = Float32::SignOf(x);
  if (Float32::IsNaN(x) || Float32::IsZero(x) || (negative && !isSigned)) return 0;
  // Magnitudes of one and more, infinity included, stay at this.
  uint32_t magnitude = most;
  if (Float32::Magnitude(x) < Float32::kOne) {
    auto parts = Float32::Split(x);                      // significand * 2^exponent, exponent below -23
    int shift = -parts.exponent;
    // Adding half of the divisor before the shift rounds. 0.5 signed has significand 2^23 and
    // shift 24: (2^23 * 32767 + 2^23) >> 24 is 16384, from 16383.5. The product is below 2^40, so
    // shifts above 60 would leave 0; cutting them off keeps the counts below 64.
    magnitude = shift > 60 ? 0 : (parts.significand * most + (uint64_t(1) << (shift - 1))) >> shift;
  }
  // The mask keeps the two's complement in the lower half: -1 becomes -32767, or 0x8001.
  return (negative ? -magnitude : magnitude) & 0xFFFF;
}

// ---- What the chip's approximations give exactly. exponents: the distance of the result's from the operand's

enum Approximation { Reciprocal, ReciprocalRoot, Root, Log2, Exp2, Sine, Cosine };

// `zero`: what the operation makes of zeros, with their sign.
template <class F>
bool Approximate(Approximation what, uint64_t x, uint64_t zero, const FloatRules& r, uint64_t* result) {
  // Returns true with the value when it is special or exact. Otherwise it returns false without
  // writing, and the instruction stays unevaluated.
  x = F::Input(x, r);
  uint64_t sign = F::SignOf(x);
  auto is = [result](uint64_t value) { return *result = value, true; };
  if (F::IsNaN(x)) return is(x);
  if (F::IsZero(x)) {
    // The logarithm negates `zero`, whatever the operand's sign. Reciprocals, roots and sines keep
    // that sign: 1 / -0 is negative infinity, and the root of -0 is -0.
    switch (what) {
      case Log2: return is(F::kSign | zero);
      case Exp2: case Cosine: return is(F::kOne);
      default: return is(sign | zero);
    }
  }
  // Infinite angles have no sine, and numbers below zero neither root nor logarithm. Negative zero
  // has already been dealt with.
  bool invalid = F::IsInfinity(x) ? what == Sine || what == Cosine
                                  : sign && (what == ReciprocalRoot || what == Root || what == Log2);
  if (invalid || (F::IsInfinity(x) && sign && (what == ReciprocalRoot || what == Root || what == Log2)))
    return is(F::kDefaultNaN);
  if (F::IsInfinity(x)) {
    // 2 to the power of negative infinity is 0, of positive infinity infinity.
    if (what == Exp2) return is(sign ? 0 : x);
    return is(what == Reciprocal || what == ReciprocalRoot ? sign : x);
  }
  auto parts = F::Split(x);
  // For 8 as a single float the significand is 0x800000 with exponent -20, so the power is 3.
  int power = parts.exponent + __builtin_ctzll(F::kHidden);   // of two, when nothing follows the top bit
  bool isPower = parts.significand == F::kHidden;
  FloatRules exact = r;
  switch (what) {
    // The && does the refusing: if the operand isn't a power of two, is() doesn't run and nothing
    // is written.
    case Reciprocal: return isPower && is(F::Pack(sign, 1, -power, false, exact));
    // Half of an odd power isn't whole and the root would be irrational, so just even powers pass:
    // 16 = 2^4 gives 2^-2.
    case ReciprocalRoot: return isPower && power % 2 == 0 && is(F::Pack(false, 1, -power / 2, false, exact));
    case Root: return isPower && power % 2 == 0 && is(F::Pack(false, 1, power / 2, false, exact));
    // The logarithm of a power of two is the power itself: 0.125 gives -3, passed as magnitude 3
    // and a sign.
    case Log2: return isPower && is(F::FromInteger(MagnitudeOf(power), power < 0, exact));
    case Exp2: {
      // Fractional powers are irrational and are left alone.
      if (F::Round(x, RoundToZero, r) != x) return false;
      // The limits keep n small enough for the arithmetic, yet lie far beyond every format's
      // exponents.
      int64_t n = F::ToInteger(x, -100000, 100000);
      // For single floats 2^127 still fits and n = 128 doesn't.
      if (n > F::kBias) return is(r.overflowToMax ? F::kMax : F::kInfinity);
      return is(F::Pack(false, 1, n, false, exact));
    }
    case Sine: case Cosine: {                            // of quarters of a turn
      uint64_t quarters = F::Scale(x, 2, r);
      // Anything but a whole number of quarters is refused, and so are angles of 256 turns or
      // more.
      if (F::Round(quarters, RoundToZero, r) != quarters || F::Exponent(x) >= F::kBias + 8) return false;
      // A cosine is the sine one quarter further on. Unsigned wrapping keeps the remainder by 4
      // right for negative angles: -1 becomes 0xFFFFFFFF, whose remainder is 3.
      uint32_t n = F::ToInteger(quarters, -100000, 100000) + (what == Cosine);
      // Even quarters are zeros of the sine, the first is 1 and the third is -1. A sine of -0.25
      // turns gives -1.
      return is(n % 2 ? (n % 4 == 3 ? F::kSign : 0) | F::kOne : 0);
    }
  }
  return false;
}

// The first 1184 bits of 2 / pi.
constexpr uint32_t kTwoOverPi[37] = {
    0xA2F9836E, 0x4E441529, 0xFC2757D1, 0xF534DDC0, 0xDB629599, 0x3C439041, 0xFE5163AB, 0xDEBBC561, 0xB7246E3A,
    0x424DD2E0, 0x06492EEA, 0x09D1921C, 0xFE1DEB1C, 0xB129A73E, 0xE88235F5, 0x2EBB4484, 0xE99C7026, 0xB45F7E41,
    0x3991D639, 0x835339F4, 0x9C845F8B, 0xBDF9283B, 0x1FF897FF, 0xDE05980F, 0xEF2F118B, 0x5A0A6D1F, 0x6D367ECF,
    0x27CB09B7, 0x4F463F66, 0x9E5FEA2D, 0x7527BAC7, 0xEBE5F17B, 0x3D0739F7, 0x8A5292EA, 0x6BFB5FB1, 0x1F8D5D08,
    0x56033046};

// 53 bits of 2 / pi from the place that counts for the argument x, segment after segment: what large angles are
// reduced with.
uint64_t TrigPreop(uint64_t x, uint32_t segment, FloatRules r) {
  // The rules are a copy, so rounding to zero stays within this function. The piece must be cut
  // and not rounded, since the next segment holds the bits that follow.
  r.round = RoundToZero;
  x = Float64::Input(x, r);
  if (Float64::IsNaN(x)) return x;
  int exponent = Float64::Exponent(x);
  // x * 2 / pi counts quarter turns. A double with exponent field e is a multiple of 2^(e - 1075),
  // so the first e - 1077 bits of 2 / pi contribute multiples of 4, which are whole turns and can
  // be skipped.
  int offset = 53 * (segment & 31) + (exponent > 1077 ? exponent - 1077 : 0);
  // Bits are taken from the top of each word downwards; places past the end of the table read as
  // 0.
  uint64_t bits = 0;
  for (int i = offset; i < offset + 53; ++i)
    bits = bits << 1 | (i < 1184 ? kTwoOverPi[i / 32] >> (31 - i % 32) & 1 : 0);
  // The last bit taken has the weight 2^(-offset - 53), so segment 0 of a small x gives about
  // 0.6366. For exponents above 1968 the result is larger by a factor of 2^128.
  int scale = exponent > 1968 ? 75 - offset : -offset - 53;
  // High segments can lie wholly beyond the table, and then there is no bit to normalise.
  return bits ? Float64::Pack(false, bits, scale, false, r) : 0;
}

}  // namespace

bool EvaluateFloat(const SCOperation& o, SCValue* result) {
  // Copies, because the cases below change rounding and flushing for one instruction. The lambdas
  // hold them by reference, so a change made before the call also governs how the result is
  // finished.
  FloatRules h = o.modes.f16, s = o.modes.f32, d = o.modes.f64;
  const bool flushes = o.modes.minMaxFlushes;
  const uint64_t a = o.src[0], b = o.src[1], c = o.src[2];
  const uint32_t a32 = a;
  auto f16 = [&](uint64_t x) { return result->bits = Finish<Float16>(x, o, h), true; };
  auto f32 = [&](uint64_t x) { return result->bits = Finish<Float32>(x, o, s), true; };
  auto f64 = [&](uint64_t x) { return result->bits = Finish<Float64>(x, o, d), true; };
  // For integers, masks and packed halves: neither output modifier nor clamp touches them.
  auto plain = [&](uint64_t x) { return result->bits = x, true; };
  // The first rules are those of the format read, the second those of the format written.
  auto widen = [&](uint64_t x) { return ConvertFloat<Float32, Float16>(x, h, s); };
  auto narrow = [&](uint64_t x) { return ConvertFloat<Float16, Float32>(x, s, h); };
  // These three take a copy and return it changed; the mode lasts for the instruction only if the
  // caller assigns it.
  auto nearest = [](FloatRules r) { return r.round = RoundNearestEven, r; };
  auto flushing = [](FloatRules r) { return r.denormIn = r.denormOut = false, r; };
  auto keeping = [](FloatRules r) { return r.denormIn = true, r; };

  // The approximations round to nearest and flush.
  auto approximate32 = [&](Approximation what, uint64_t zero) {
    // Assigned and not just passed, so that f32 finishes under the flushing rules and an output
    // modifier can take effect.
    s = flushing(nearest(s));
    uint64_t x;
    // f32 runs if there was a value; otherwise the result stays untouched and false goes up to the
    // caller.
    return Approximate<Float32>(what, a32, zero, s, &x) && f32(x);
  };
  auto approximate64 = [&](Approximation what, uint64_t zero, bool finite) {
    // Unlike single floats, doubles keep the denormal mode.
    d = nearest(d);
    uint64_t x;
    if (!Approximate<Float64>(what, a, zero, d, &x)) return false;
    // One less than infinity's bit pattern is the largest finite number, and the sign bit above
    // isn't affected.
    if (finite && Float64::IsInfinity(x)) x -= 1;
    return f64(x);
  };
  auto approximate16 = [&](Approximation what, uint64_t zero) {
    uint64_t x;
    // h itself stays as it is, so finishing the result still follows the mode.
    const FloatRules rules = o.modes.widensHalves ? nearest(h) : flushing(nearest(h));
    return Approximate<Float16>(what, a & 0xFFFF, zero, rules, &x) && f16(x);
  };
  auto approximateFinite = [&](Approximation what) {
    // With clamping opcodes on the chip, the reciprocal of zero is directly the largest finite
    // number with the operand's sign.
    if (!o.modes.boundsBehind) return approximate32(what, Float32::kMax);
    constexpr uint32_t kLowest = Float32::kSign | Float32::kMax;
    s = flushing(nearest(s));
    uint64_t x;
    // Elsewhere infinity comes first and the median brings it to the nearer bound. A quiet NaN
    // takes Med3's minimum and so becomes kLowest.
    return Approximate<Float32>(what, a32, Float32::kInfinity, s, &x) &&
           f32(Med3<Float32>(x, kLowest, Float32::kMax, s, flushes));
  };
  auto approximateLegacy = [&](Approximation what) {
    if (!o.modes.boundsBehind) return approximate32(what, 0);
    // The legacy forms give 0 for a zero operand. When the bounds are put behind, the test is on
    // the exponent field, so denormals count as zeros and the sign is dropped.
    return Float32::Exponent(a32) == 0 ? f32(0) : approximate32(what, Float32::kInfinity);
  };
  const uint64_t infinity16 = h.overflowToMax ? Float16::kMax : Float16::kInfinity;

  // Without sums of halves, a product with a sum is rounded as a float first, fused or not.
  auto product16 = [&] {
    s = flushing(s);
    // Rounds three times: the product, the sum and the narrowing.
    return f16(narrow(Float32::Add(Float32::Mul(widen(a & 0xFFFF), widen(b & 0xFFFF), s), widen(c & 0xFFFF), s)));
  };

  switch (o.opcode) {
    // ---- Sums and products
    case V_ADD_F16: return f16(Float16::Add(a, b, h));
    case V_ADD_F32: return f32(Float32::Add(a, b, s));
    case V_ADD_F64: return f64(Float64::Add(a, b, d));
    case V_MUL_F16: return f16(Float16::Mul(a, b, h));
    case V_MUL_F32: return f32(Float32::Mul(a, b, s));
    case V_MUL_F64: return f64(Float64::Mul(a, b, d));
    case V_MUL_LEGACY_F32: return f32(Float32::Fma(a, b, 0, s, 0, true));
    case V_FMA_F16: case V_FMA_LEGACY_F16:
      // Fma rounds once, product16 several times, so the two can differ in the last bit.
      return o.modes.widensHalves ? product16() : f16(Float16::Fma(a, b, c, h));
    case V_FMA_F32: return f32(Float32::Fma(a, b, c, s));
    case V_FMA_F64: return f64(Float64::Fma(a, b, c, d));
    // The two opcodes differ just in flushing. Both round the product before the sum, unlike
    // V_FMA_F16.
    case V_MAD_F16: h = flushing(h); [[fallthrough]];
    case V_MAD_LEGACY_F16: return f16(Float16::Add(Float16::Mul(a, b, h), c, h));
    case V_MAD_F32: s = flushing(s); return f32(Float32::Add(Float32::Mul(a, b, s), c, s));
    case V_MAD_LEGACY_F32: s = flushing(s); return f32(Float32::Add(Float32::Fma(a, b, 0, s, 0, true), c, s));
    case V_MULLIT_F32: {
      constexpr uint32_t kLeast = 0xFF7FFFFF;
      // Flushed before the tests, so a denormal c can count as zero.
      uint64_t y = Float32::Input(b, s), z = Float32::Input(c, s);
      bool valid = y != kLeast && y != 0xFF800000 && !Float32::IsNaN(y) && !Float32::IsNaN(z) && !Float32::IsZero(z) &&
                   !Float32::SignOf(z);
      // The product holds if c is above zero and b is neither a NaN nor at or below the lowest
      // finite number. Otherwise the result is that lowest number.
      return f32(valid ? Float32::Fma(a, y, 0, s, 0, true) : kLeast);
    }

    // ---- Division
    case V_DIV_FMAS_F32: {
      // o.lane takes the cond that DivScale gave. c is the approximate quotient: if it was made
      // smaller it is still large, with an exponent field of 128 or more, and goes up again; if it
      // was made larger it goes down.
      int scale = !o.lane ? 0 : Float32::Exponent(c) >= 128 ? 64 : -64;
      // The operands keep their denormals whatever the mode, while the result is finished by the
      // mode.
      return f32(Float32::Fma(a, b, c, keeping(s), scale));
    }
    case V_DIV_FMAS_F64: {
      int scale = !o.lane ? 0 : Float64::Exponent(c) >= 1024 ? 128 : -128;
      return f64(Float64::Fma(a, b, c, keeping(d), scale));
    }
    // DivScale doesn't write cond on each path; it relies on EvaluateVector having cleared it.
    case V_DIV_SCALE_F32: return f32(DivScale<Float32>(a, b, c, s, &result->cond));
    case V_DIV_SCALE_F64: return f64(DivScale<Float64>(a, b, c, d, &result->cond));
    case V_DIV_FIXUP_F16: case V_DIV_FIXUP_LEGACY_F16: return f16(DivFixup<Float16>(a, b, c, h));
    case V_DIV_FIXUP_F32: return f32(DivFixup<Float32>(a, b, c, s));
    case V_DIV_FIXUP_F64: return f64(DivFixup<Float64>(a, b, c, d));

    // ---- Parts of a number
    case V_FRACT_F16: return f16(Fract<Float16>(a, h));
    case V_FRACT_F32: case V_FRACT_RAW_F32: return f32(Fract<Float32>(a, s));
    case V_FRACT_F64: case V_FRACT_RAW_F64: return f64(Fract<Float64>(a, d));
    // The exponent can be negative and must stay within the lower half.
    case V_FREXP_EXP_I16_F16: return plain(ExponentOf<Float16>(a, h) & 0xFFFF);
    case V_FREXP_EXP_I32_F32: return plain(ExponentOf<Float32>(a, s));
    case V_FREXP_EXP_I32_F64: return plain(ExponentOf<Float64>(a, d));
    case V_FREXP_MANT_F16: return f16(MantissaOf<Float16>(a, h));
    case V_FREXP_MANT_F32: return f32(MantissaOf<Float32>(a, s));
    case V_FREXP_MANT_F64: return f64(MantissaOf<Float64>(a, d));
    // Holding the power loses nothing: halves span about 40 powers of two from the smallest
    // denormal to the largest number, so 64 already ends in overflow or zero. The bounds for the
    // larger sizes are ample in the same way.
    case V_LDEXP_F16: return f16(Float16::Scale(a, std::min<int>(std::max<int>(int16_t(b), -64), 64), h));
    case V_LDEXP_F32: return f32(Float32::Scale(a, std::min(std::max(int32_t(b), -1024), 1024), s));
    case V_LDEXP_F64: return f64(Float64::Scale(a, std::min(std::max(int32_t(b), -4096), 4096), d));

    case V_CEIL_F16: return f16(Float16::Round(a, RoundUp, h));
    case V_CEIL_F32: return f32(Float32::Round(a, RoundUp, s));
    case V_CEIL_F64: return f64(Float64::Round(a, RoundUp, d));
    case V_FLOOR_F16: return f16(Float16::Round(a, RoundDown, h));
    case V_FLOOR_F32: return f32(Float32::Round(a, RoundDown, s));
    case V_FLOOR_F64: return f64(Float64::Round(a, RoundDown, d));
    case V_RNDNE_F16: return f16(Float16::Round(a, RoundNearestEven, h));
    case V_RNDNE_F32: return f32(Float32::Round(a, RoundNearestEven, s));
    case V_RNDNE_F64: return f64(Float64::Round(a, RoundNearestEven, d));
    case V_TRUNC_F16: return f16(Float16::Round(a, RoundToZero, h));
    case V_TRUNC_F32: return f32(Float32::Round(a, RoundToZero, s));
    case V_TRUNC_F64: return f64(Float64::Round(a, RoundToZero, d));

    // ---- Order
    case V_MAX_F16: return f16(MinMax<Float16>(a, b, true, h, flushes));
    case V_MAX_F32: return f32(MinMax<Float32>(a, b, true, s, flushes));
    case V_MAX_F64: return f64(MinMax<Float64>(a, b, true, d, flushes));
    case V_MIN_F16: return f16(MinMax<Float16>(a, b, false, h, flushes));
    case V_MIN_F32: return f32(MinMax<Float32>(a, b, false, s, flushes));
    case V_MIN_F64: return f64(MinMax<Float64>(a, b, false, d, flushes));
    case V_MAX_LEGACY_F32: {
      // An unordered comparison takes b, so a NaN in a disappears and one in b is returned. The
      // same goes for V_MIN_LEGACY_F32 below.
      auto order = Float32::Compare(a, b, s);
      return f32(order == Float32::Greater || order == Float32::Equal ? a : b);
    }
    case V_MIN_LEGACY_F32: return f32(Float32::Compare(a, b, s) == Float32::Less ? a : b);
    case V_MAX3_F16: return f16(MinMax3<Float16>(a, b, c, true, h, flushes));
    case V_MAX3_F32: return f32(MinMax3<Float32>(a, b, c, true, s, flushes));
    case V_MIN3_F16: return f16(MinMax3<Float16>(a, b, c, false, h, flushes));
    case V_MIN3_F32: return f32(MinMax3<Float32>(a, b, c, false, s, flushes));
    case V_MED3_F16: return f16(Med3<Float16>(a, b, c, h, flushes));
    case V_MED3_F32: return f32(Med3<Float32>(a, b, c, s, flushes));

    // ---- Conversions
    case V_CVT_F16_F32: return f16(narrow(a32));
    case V_CVT_F32_F16: return f32(widen(a & 0xFFFF));
    case V_CVT_F32_F64: return f32(ConvertFloat<Float32, Float64>(a, d, s));
    case V_CVT_F64_F32: return f64(ConvertFloat<Float64, Float32>(a32, s, d));
    // The magnitude of the lowest integer, 32768 here, doesn't fit its own signed type, which is
    // why it is passed unsigned beside the sign.
    case V_CVT_F16_I16: return f16(Float16::FromInteger(MagnitudeOf(int16_t(a)), int16_t(a) < 0, h));
    case V_CVT_F16_U16: return f16(Float16::FromInteger(a & 0xFFFF, false, h));
    case V_CVT_F32_I32: return f32(Float32::FromInteger(MagnitudeOf(int32_t(a)), int32_t(a) < 0, s));
    case V_CVT_F32_U32: return f32(Float32::FromInteger(a32, false, s));
    case V_CVT_F32_UBYTE0: case V_CVT_F32_UBYTE1: case V_CVT_F32_UBYTE2: case V_CVT_F32_UBYTE3:
      // The distance between opcodes picks the byte, so the four must be consecutive.
      return f32(Float32::FromInteger(a32 >> 8 * (o.opcode - V_CVT_F32_UBYTE0) & 255, false, s));
    case V_CVT_F64_I32: return f64(Float64::FromInteger(MagnitudeOf(int32_t(a)), int32_t(a) < 0, d));
    case V_CVT_F64_U32: return f64(Float64::FromInteger(a32, false, d));
    case V_CVT_OFF_F32_I4: {
      // Extends the sign of the low four bits, -8 to 7, and counts in sixteenths: 0xF is -0.0625.
      int32_t value = int32_t(a32 << 28) >> 28;
      return f32(Float32::FromInteger(MagnitudeOf(value), value < 0, s, -4));
    }
    case V_CVT_I32_F32: return plain(uint32_t(Float32::ToInteger(a32, INT32_MIN, INT32_MAX)));
    case V_CVT_U32_F32: return plain(uint32_t(Float32::ToInteger(a32, 0, UINT32_MAX)));
    case V_CVT_I32_F64: return plain(uint32_t(Float64::ToInteger(a, INT32_MIN, INT32_MAX)));
    case V_CVT_U32_F64: return plain(uint32_t(Float64::ToInteger(a, 0, UINT32_MAX)));
    case V_CVT_I16_F16: return plain(Float16::ToInteger(a & 0xFFFF, INT16_MIN, INT16_MAX) & 0xFFFF);
    case V_CVT_U16_F16: return plain(Float16::ToInteger(a & 0xFFFF, 0, UINT16_MAX) & 0xFFFF);
    case V_CVT_FLR_I32_F32: case V_CVT_RPI_I32_F32: {
      // Down; or to the nearest, a half up. A NaN is beyond the range, on its sign's side.
      uint64_t x = Float32::Input(a32, s);
      if (Float32::IsNaN(x)) return plain(Float32::SignOf(x) ? 0x80000000 : 0x7FFFFFFF);
      constexpr uint32_t kHalf = 0x3F000000;
      // Sums that would be rounded up to the next integer.
      bool isRounded = x == 0x3EFFFFFF || Float32::Exponent(x) == Float32::kBias + 23;
      // The largest float below 0.5 plus 0.5 would round to 1 and give 1 in place of 0. From 2^23
      // on, floats are whole and adding a half is a tie: 8388609 would become 8388610. Both go
      // straight to rounding down.
      if (o.opcode == V_CVT_RPI_I32_F32 && !isRounded) x = Float32::Add(x, kHalf, nearest(s));
      return plain(uint32_t(Float32::ToInteger(Float32::Round(x, RoundDown, s), INT32_MIN, INT32_MAX)));
    }
    case V_CVT_PKNORM_I16_F32: return plain(ToNorm16(a32, true, s) | ToNorm16(b, true, s) << 16);
    case V_CVT_PKNORM_U16_F32: return plain(ToNorm16(a32, false, s) | ToNorm16(b, false, s) << 16);
    case V_CVT_PKNORM_I16_F16: case V_CVT_PKNORM_U16_F16: {
      const bool isSigned = o.opcode == V_CVT_PKNORM_I16_F16;
      return plain(ToNorm16(widen(a & 0xFFFF), isSigned, s) | ToNorm16(widen(b & 0xFFFF), isSigned, s) << 16);
    }
    case V_CVT_PKRTZ_F16_F32:
      // narrow reads h by reference, so this must be set before it is called.
      h.round = RoundToZero;
      // Each half is clamped before packing, because Finish would take the packed word for a
      // single number.
      if (o.clamp) return plain(Clamp<Float16>(narrow(a32)) | Clamp<Float16>(narrow(uint32_t(b))) << 16);
      return plain(narrow(a32) | narrow(uint32_t(b)) << 16);
    case V_CVT_PK_I16_I32: {
      auto held = [](int32_t x) { return uint32_t(std::min(std::max(x, -32768), 32767)) & 0xFFFF; };
      return plain(held(a) | held(b) << 16);
    }
    case V_CVT_PK_U16_U32: return plain(std::min(a32, 65535u) | std::min(uint32_t(b), 65535u) << 16);

    // ---- Moves
    case V_MOV_B16: return o.clamp ? f16(a & 0xFFFF) : plain(a & 0xFFFF);
    case V_READFIRSTLANE_B32: return plain(a32);
    case V_MOV_B32:
      // Finish refuses to scale while denormal results are kept, so they are switched off when
      // there is a modifier.
      s.denormOut = s.denormOut && !o.outputModifier;
      return o.clamp || o.outputModifier ? f32(a32) : plain(a32);
    case V_MOV_B64:
      d.denormOut = d.denormOut && !o.outputModifier;
      return o.clamp || o.outputModifier ? f64(a) : plain(a);
    case V_NOP: return plain(0);

    // ---- Approximations
    case V_RCP_CLAMP_F32: return approximateFinite(Reciprocal);
    case V_RCP_F32: case V_RCP_INT_F32: return approximate32(Reciprocal, Float32::kInfinity);
    case V_RCP_LEGACY_F32: return approximateLegacy(Reciprocal);
    case V_RCP_F16: return approximate16(Reciprocal, infinity16);
    case V_RCP_F64: return approximate64(Reciprocal, Float64::kInfinity, false);
    // The last argument turns an infinite result into the largest finite number of the same sign.
    case V_RCP_CLAMP_F64: return approximate64(Reciprocal, Float64::kInfinity, true);
    case V_RSQ_CLAMP_F32: return approximateFinite(ReciprocalRoot);
    case V_RSQ_F32: return approximate32(ReciprocalRoot, Float32::kInfinity);
    case V_RSQ_LEGACY_F32: return approximateLegacy(ReciprocalRoot);
    case V_RSQ_F16: return approximate16(ReciprocalRoot, infinity16);
    case V_RSQ_F64: return approximate64(ReciprocalRoot, Float64::kInfinity, false);
    case V_RSQ_CLAMP_F64: return approximate64(ReciprocalRoot, Float64::kInfinity, true);
    case V_SQRT_F32: return approximate32(Root, 0);
    case V_SQRT_F16: return approximate16(Root, 0);
    case V_SQRT_F64: return approximate64(Root, 0, false);
    // Approximate negates the value for zero, so the logarithm of 0 is the lowest finite number
    // here and negative infinity in V_LOG_F32.
    case V_LOG_CLAMP_F32: return approximate32(Log2, Float32::kMax);
    case V_LOG_F32: return approximate32(Log2, Float32::kInfinity);
    case V_LOG_F16: return approximate16(Log2, infinity16);
    case V_EXP_F32: return approximate32(Exp2, 0);
    case V_EXP_F16: return approximate16(Exp2, 0);
    case V_COS_F32: return approximate32(Cosine, 0);
    case V_COS_F16: return approximate16(Cosine, 0);
    case V_SIN_F16: return approximate16(Sine, 0);
    case V_SIN_F32: {
      // Of small angles it is a product.
      constexpr uint32_t kSmall = 0x39C00000, kTwoPi = 0x40C90FD5;
      uint64_t x = Float32::Input(a32, s);
      // The operand counts turns, so near zero the sine is 2 * pi * x, and this works for operands
      // that Approximate would refuse. Zeros are left to it, which keeps their sign.
      if (!Float32::IsZero(x) && Float32::Magnitude(x) < kSmall) return f32(Float32::Mul(x, kTwoPi, nearest(s)));
      return approximate32(Sine, 0);
    }
    case V_TRIG_PREOP_F64: return f64(TrigPreop(a, b, d));

    // Roots that are exact to the last bit, of denormals, too.
    case V_SQRT_PRECISE_F32: case V_SQRT_PRECISE_F64: {
      bool wide = o.opcode == V_SQRT_PRECISE_F64;
      // Denormal operands are kept whatever the mode, since the root of a denormal is an ordinary
      // number.
      const uint64_t x = wide ? Float64::Input(a, keeping(d)) : Float32::Input(a32, keeping(s));
      bool negative = wide ? Float64::SignOf(x) : Float32::SignOf(x);
      // NaNs, both zeros and positive infinity are their own roots. Negative infinity isn't among
      // them, so it ends as a NaN like other negative numbers.
      bool itself = wide ? Float64::IsNaN(x) || Float64::IsZero(x) || x == Float64::kInfinity
                         : Float32::IsNaN(x) || Float32::IsZero(x) || x == Float32::kInfinity;
      uint64_t root = itself ? x : wide ? Float64::kInfinity | Float64::kQuiet : Float32::kInfinity | Float32::kQuiet;
      if (!itself && !negative)
        root = wide ? Float64::Sqrt(x, keeping(nearest(d))) : Float32::Sqrt(x, keeping(nearest(s)));
      return wide ? f64(root) : f32(root);
    }
  }
  // Reached for opcodes without a case; EvaluateVector passes the false on.
  return false;
}

// ---- Compares

namespace {

// Whether the number is of one of the classes in the mask.
template <class F>
int32_t TestClass(uint64_t x, uint32_t mask) {
  // The classes take bits of the mask: 0 and 1 for signaling and quiet NaNs, then from negative
  // infinity up through the zeros at 5 and 6 to positive infinity at 9. x isn't flushed, so
  // denormals are found in every mode.
  bool negative = F::SignOf(x);
  uint32_t which;
  if (F::IsNaN(x)) which = F::IsSignalingNaN(x) ? 0 : 1;
  else if (F::IsInfinity(x)) which = negative ? 2 : 9;
  else if (F::IsZero(x)) which = negative ? 5 : 6;
  else if (F::IsDenormal(x)) which = negative ? 4 : 7;
  else which = negative ? 3 : 8;
  // The mask 0x204 has bits 2 and 9 and asks for either infinity.
  return mask >> which & 1 ? form::Class : 0;
}

template <class F>
int32_t Order(uint64_t a, uint64_t b, const FloatRules& r) {
  // Indexed by what Compare returns, so the order must be that of its enumerators.
  constexpr int32_t kForms[] = {form::Less, form::Equal, form::Greater, form::Unordered};
  return kForms[F::Compare(a, b, r)];
}

}  // namespace

// The sources come with their modifiers applied by CompareValues. -1 marks an unknown opcode and
// has to be told from 0, which is a class test that failed.
int32_t CompareFloats(const SCOperation& o) {
  const uint64_t a = o.src[0], b = o.src[1];
  switch (o.opcode) {
    // Takes the value from the first source and the mask from the second, which is an integer
    // whatever the size of the float.
    case V_CMP_CLASS_F16: case V_CMPX_CLASS_F16: return TestClass<Float16>(a & 0xFFFF, b);
    case V_CMP_CLASS_F32: case V_CMPX_CLASS_F32: return TestClass<Float32>(uint32_t(a), b);
    case V_CMP_CLASS_F64: case V_CMPX_CLASS_F64: return TestClass<Float64>(a, b);
    case V_CMP_F16: case V_CMPX_F16: return Order<Float16>(a & 0xFFFF, b & 0xFFFF, o.modes.f16);
    case V_CMP_F32: case V_CMPX_F32: return Order<Float32>(uint32_t(a), uint32_t(b), o.modes.f32);
    case V_CMP_F64: case V_CMPX_F64: return Order<Float64>(a, b, o.modes.f64);
  }
  return -1;
}

}  // namespace sc
