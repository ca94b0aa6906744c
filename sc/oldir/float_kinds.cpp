/*
 * Computes with sets of number kinds instead of numbers. FloatKindsOfResult has KindsOfOperation
 * apply the opcode to the sources' sets, then accounts for scaling and clamping. Product, Sum and
 * MinMax go through ForEachPair, which joins the outcomes for two kinds at a time, while NaN is
 * handled beside it. A set may be too large, which only hides a simplification, but a missing kind
 * could permit a wrong one. Source modifiers have to be in the sets beforehand, by way of
 * WithModifiers.
 */
#include "sc/oldir/float_kinds.h"

#include <utility>

#include "sc/target/hw_tables.h"

namespace sc {

using namespace floatkind;

namespace {

// A kind is also a number from 0 to 11: modulo 6 it gives the magnitude, and from 6 on it is
// negative. So 8 is a negative Part.
constexpr uint32_t kMagnitudes = 6, kKinds = 12;     // without NaN
constexpr uint8_t Z = Zero, D = Denormal, P = Part, O = One, A = Above, I = Infinity;

// Of numbers of the same sign. A product of zero and infinity is a NaN; where it is too small, it becomes zero.
constexpr uint8_t kProduct[kMagnitudes][kMagnitudes] = {
    {Z, Z,             Z,         Z, Z,             0},
    {Z, Z | D,         Z | D,     D, D | P | O | A, I},
    {Z, Z | D,         Z | D | P, P, P | O | A,     I},
    {Z, D,             P,         O, A,             I},
    {Z, D | P | O | A, P | O | A, A, A | I,         I},
    {0, I,             I,         I, I,             I},
};
constexpr uint8_t kSum[kMagnitudes][kMagnitudes] = {
    {Z, D,     P,         O,     A,     I},
    {D, D | P, P | O,     O | A, A,     I},
    {P, P | O, P | O | A, O | A, A,     I},
    {O, O | A, O | A,     A,     A,     I},
    {A, A,     A,         A,     A | I, I},
    {I, I,     I,         I,     I,     I},
};

FloatKinds Signed(uint32_t magnitudes, bool negative) { return negative ? magnitudes << kMagnitudes : magnitudes; }
// Bit 1 moves to bit 0 and bit 7 to bit 6, so a flushed denormal leaves a zero of its own sign.
FloatKinds Flushed(FloatKinds kinds) { return (kinds & ~Denormals) | (kinds & Denormals) >> 1; }

// The union of what f gives for any two of their kinds, NaNs aside.
template <class Function>
FloatKinds ForEachPair(FloatKinds a, FloatKinds b, Function f) {
  FloatKinds result = 0;
  for (uint32_t i = 0; i < kKinds; ++i)
    for (uint32_t j = 0; a >> i & 1 && j < kKinds; ++j)
      if (b >> j & 1) result |= f(i, j);
  return result;
}

// To the legacy forms, zero times anything is zero.
FloatKinds Product(FloatKinds a, FloatKinds b, bool legacy, bool isSquare) {
  FloatKinds result = (a | b) & NaN;
  // NaN stays in the set beside Zero, as the set doesn't tell which of its kinds a value has.
  if (legacy && result && (a | b) & (Zero | NegativeZero)) result |= Zero;
  return result | ForEachPair(a, b, [&](uint32_t i, uint32_t j) -> FloatKinds {
           // A value times itself meets only its own kind: One or negative One squared gives One,
           // while independent sources could give negative One too.
           if (isSquare && i != j) return 0;
           const uint32_t x = i % kMagnitudes, y = j % kMagnitudes;
           if (legacy && (!x || !y)) return Zero;
           const uint8_t magnitudes = kProduct[x][y];
           return magnitudes ? Signed(magnitudes, (i < kMagnitudes) != (j < kMagnitudes)) : FloatKinds(NaN);
         });
}

FloatKinds Sum(FloatKinds a, FloatKinds b) {
  return ((a | b) & NaN) | ForEachPair(a, b, [](uint32_t i, uint32_t j) -> FloatKinds {
           const uint32_t x = i % kMagnitudes, y = j % kMagnitudes;
           const bool negative = i >= kMagnitudes;
           if (negative == (j >= kMagnitudes)) return Signed(kSum[x][y], negative);
           // Zeros of opposite sign add up to positive zero; two negative ones were settled by the
           // table and stay negative.
           if (!x && !y) return Zero;
           if (!x || !y) return Signed(1 << (x + y), x ? negative : !negative);
           // (2 << x) - 2 sets bits 1 to x, the nonzero magnitudes up to x. Part minus Part gives
           // 8 - 2 = 6, Denormal and Part, in either sign, besides zero.
           if (x == y) return x == 5 ? NaN : Zero | Signed((2 << x) - 2, false) | Signed((2 << x) - 2, true);
           const uint32_t larger = x > y ? x : y;
           // Different magnitudes can't cancel to zero, and the larger one gives the sign: One
           // minus Part leaves 16 - 2 = 14, a positive Denormal, Part or One.
           return Signed(larger == 5 ? I : (2 << larger) - 2, (x > y) == negative);
         });
}

// Ranks run from -5 to 5. Both zeros have 0 and so compare as equal; with flushes, denormals join
// them.
int32_t RankOf(uint32_t kind, bool flushes) {
  int32_t magnitude = kind % kMagnitudes;
  if (flushes && magnitude == 1) magnitude = 0;
  return kind < kMagnitudes ? magnitude : -magnitude;
}

// With a NaN, the other one; the legacy forms give the second source then.
FloatKinds MinMax(FloatKinds a, FloatKinds b, bool isMax, bool legacy, bool flushes) {
  FloatKinds result = b & NaN && (legacy || a & NaN) ? NaN : 0;
  if (a & NaN) result |= b & ~NaN;
  if (b & NaN) result |= a & ~NaN;
  result |= ForEachPair(a, b, [&](uint32_t i, uint32_t j) -> FloatKinds {
    const int32_t x = RankOf(i, flushes), y = RankOf(j, flushes);
    // Equal ranks leave open which source wins, so both kinds go in: the maximum of Zero and
    // NegativeZero may be either.
    return x == y ? 1 << i | 1 << j : 1 << ((x > y) == isMax ? i : j);
  });
  return flushes ? result | (result & Denormals) >> 1 : result;
}

FloatKinds KindsOfOperation(const IRInst* inst, const FloatKinds (&s)[3], bool flushes, bool isSquare) {
  auto in = [&](uint32_t i) { return flushes ? Flushed(s[i]) : s[i]; };
  auto out = [&](FloatKinds kinds) { return flushes ? Flushed(kinds) : kinds; };
  constexpr FloatKinds kIntegral = Zero | One | Above;
  // Rounding and reciprocals change the magnitude but not the sign, so each sign present brings
  // all its magnitudes, which the cases then cut down.
  const FloatKinds signs = (s[0] & Positive ? Positive : 0) | (s[0] & Negative ? Negative : 0);
  switch (inst->opcode()) {
    case IrAddFloat: return out(Sum(in(0), in(1)));
    case IrMulFloat: return out(Product(in(0), in(1), true, isSquare));
    case IrMulIEEE: return out(Product(in(0), in(1), false, isSquare));
    case IrMulAddFloat: case IrMulAddIEEE:           // these always flush
      return Flushed(Sum(Flushed(Product(Flushed(s[0]), Flushed(s[1]), inst->opcode() == IrMulAddFloat, isSquare)), Flushed(s[2])));
    case IrFMA: {                                    // what a tiny product leaves can be rounded to zero of either sign
      const FloatKinds product = Product(in(0), in(1), false, isSquare);
      return out(Sum(product, in(2))) | (product & (Zero | NegativeZero | Denormals) ? Zero | NegativeZero : 0);
    }
    case IrMaxFloat: case IrMaxDx10: return MinMax(s[0], s[1], true, inst->opcode() == IrMaxFloat, flushes);
    case IrMinFloat: case IrMinDx10: return MinMax(s[0], s[1], false, inst->opcode() == IrMinFloat, flushes);
    case IrFractFloat: case IrFract:
      return Zero | Part | (flushes ? 0 : Denormal) | (s[0] & (NaN | Infinities) ? NaN : 0);
    case IrFloorFloat: case IrFloor: case IrTruncFloat: case IrCeil: case IrRoundNearestEven:
      return (signs & (kIntegral | kIntegral << 6)) | (s[0] & (NaN | Infinities));
    case IrInt2F: return kIntegral | One << 6 | Above << 6;
    case IrUInt2F: case IrUnpack0: case IrUnpack1: case IrUnpack2: case IrUnpack3: return kIntegral;
    case IrSetEFloat: case IrSetNEFloat: case IrSetGTFloat: case IrSetGEFloat: return Zero | One;
    case IrRecipIEEE: return (signs & ~Denormals) | (s[0] & NaN);
    case IrSqrt: return (Positive & ~Denormals) | (s[0] & NaN) | (s[0] & Negative ? NegativeZero | NaN : 0);
    case IrCndEFloat: case IrCndGEFloat: case IrCndGTFloat: case IrCndEInt: case IrCndGEInt: case IrCndGTInt:
      return s[1] | s[2];
    default: return inst->opInfo->isMove() ? s[0] : FloatKinds(Any);
  }
}

}  // namespace

FloatKinds FloatKindsOf(uint32_t bits) {
  const uint32_t size = bits & 0x7FFFFFFF;
  if (size > 0x7F800000) return NaN;
  // Without the sign, the bits of floats rise with their value, so integers can be compared.
  // 0xBF000000, which is -0.5, has size 0x3F000000: Part, then shifted to bit 8.
  const uint32_t magnitude = !size ? Z : size < 0x800000 ? D : size < 0x3F800000 ? P : size == 0x3F800000 ? O : size < 0x7F800000 ? A : I;
  return Signed(magnitude, bits >> 31);
}

FloatKinds WithModifiers(FloatKinds kinds, uint32_t modifiers) {
  FloatKinds positive = kinds & Positive, negative = (kinds & Negative) >> kMagnitudes;
  // Absolute comes before Negate, since both together mean -|x|: negative One turns positive, then
  // negative again.
  if (modifiers & IRInstOperand::Absolute) positive |= negative, negative = 0;
  if (modifiers & IRInstOperand::Negate) std::swap(positive, negative);
  return (kinds & NaN) | positive | negative << kMagnitudes;
}

FloatKinds FloatKindsOfResult(const IRInst* inst, const FloatKinds (&sources)[3], bool flushes, bool isSquare) {
  if (inst->resultModifiers[0] || inst->resultModifiers[1] || inst->resultModifiers[2]) return Any;
  FloatKinds kinds = KindsOfOperation(inst, sources, flushes, isSquare);
  if (!inst->HasResultModifier() || inst->opInfo->IsIntCompare() || inst->opInfo->IsFloatCompare()) return kinds;
  if (inst->outputShift) {                           // see Finish in sc/eval
    if (!flushes) return Any;
    const FloatKinds scaled = kinds & ~(Zero | NegativeZero | Denormals);
    // Scaling may carry a number to any magnitude of its sign except a denormal; zeros and
    // denormals count as plain Zero afterwards.
    kinds = Zero | (scaled & NaN) | (scaled & Positive ? Positive & ~Denormals : 0) | (scaled & Negative ? Negative & ~Denormals : 0);
  }
  if (!(inst->resultFlags & IrResultClamp)) return kinds;
  const FloatKinds above = kinds & (Above | Infinity) ? One : 0;
  // NaN and negative numbers clamp to Zero, so a set of NaN, negative Part and Above becomes Zero
  // | One.
  return (kinds & (Zero | Denormal | Part | One)) | above | (kinds & (NaN | Negative) ? Zero : 0);
}

uint32_t PossibleOrders(FloatKinds a, FloatKinds b, bool flushes) {
  uint32_t orders = (a | b) & NaN ? form::Unordered : 0;
  ForEachPair(a, b, [&](uint32_t i, uint32_t j) -> FloatKinds {
    const int32_t x = RankOf(i, flushes), y = RankOf(j, flushes);
    // Values of the same kind are surely equal only if it holds a single number; two Parts, say
    // 0.25 and 0.5, can compare either way.
    const bool isNumber = !x || (1 << (x < 0 ? -x : x) & (One | Infinity));   // a kind of one number
    return orders |= x < y ? form::Less : x > y ? form::Greater : isNumber ? form::Equal : form::Ordered, 0;
  });
  return orders;
}

bool IsNeverBelow(FloatKinds a, FloatKinds b) {
  // Nothing here tells whether denormals get flushed, so they rule out a yes, as NaN does.
  bool holds = !((a | b) & (NaN | Denormals));
  if (!holds) return false;
  ForEachPair(a, b, [&](uint32_t i, uint32_t j) -> FloatKinds {
    const bool isNumber = 1 << i % kMagnitudes & (Zero | One | Infinity);
    // Zero against NegativeZero fails: the ranks are equal, but the bits differ.
    return holds &= RankOf(i, false) > RankOf(j, false) || (i == j && isNumber), 0;
  });
  return holds;
}

}  // namespace sc
