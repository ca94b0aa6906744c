/*
 * Builds arcs, hyperbolic functions, logarithms, fractions, double rounding and 64-bit conversions
 * out of simpler instructions. An entry point near the end hands one instruction to a short-lived
 * builder, which appends a sequence to the expander's list and returns the member that holds the
 * result. FinishFloat then applies the old clamp and scale, passes on the old destination and lets
 * the list replace the instruction; integer results skip the scaling. Where builders work on bits
 * they first copy the source, because integer operations don't know its negation and absolute
 * value.
 */
#include "sc/expand/functions.h"

#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/expand/steps.h"

namespace sc {

using namespace op;

namespace {

constexpr float kPi = 3.14159265f, kHalfPi = kPi / 2, kLog2E = 1.44269504f;
constexpr uint32_t kSign = 0x80000000, kLowest = 0xFF7FFFFF, kHighest = 0x7F7FFFFF;

// Classes of numbers, as class compares take them.
enum : uint32_t {
  // The values are bits of one mask and may be joined with |. NaNs covers two of them, quiet and
  // signaling; the normal numbers, 8 and 0x100, have no name here.
  NaNs = 3,
  MinusInfinity = 4,
  MinusDenormal = 0x10,
  MinusZero = 0x20,
  PlusZero = 0x40,
  PlusDenormal = 0x80,
  PlusInfinity = 0x200
};

class Function : public Steps {
 public:
  using Steps::Steps;

  SCInst* Run() {
    switch (inst_->opcode) {
      case V_ACOS_F32: case V_ASIN_F32: return Arc(inst_->opcode == V_ASIN_F32);
      case V_ATAN_F32: return ArcTangent();
      case V_ATAN2_F32: return ArcTangentOfTwo();
      case V_COSH_F32: case V_SINH_F32: return Hyperbolic(inst_->opcode == V_SINH_F32);
      case V_TANH_F32: return HyperbolicTangent();
      case V_EXPE_F16:
        if (Native(V_EXP_F16)) return Do(V_EXP_F16, Do(V_MUL_F16, 0x3DC6, Source(0)));               // log2(e)
        return Do(V_CVT_F16_F32, Do(V_EXP_F32, Do(V_MUL_F32, kLog2E, Do(V_CVT_F32_F16, Source(0)))));
      case V_LN_F16: return HalfLogarithm();
      case V_COS_RAD_F32: case V_SIN_RAD_F32: return OfRadians();
      case V_COS_RAD_F16: case V_SIN_RAD_F16: return OfHalfRadians();
    }
    e.compiler->FatalError(SCFatalInternal);
  }

 private:
  template <class T>
  SCInst* Absolute(const T& x) {
    // The maximum of a number with itself is that number and, unlike a move of bits, applies
    // modifiers. Negation is cleared on both operands, or a leftover minus would make it -|x|.
    SCInst* result = Do(V_MAX_F32, x, x, KeepDenorms());
    result->SetSrcNeg(0, false), result->SetSrcAbs(0, true), result->SetSrcNeg(1, false), result->SetSrcAbs(1, true);
    return result;
  }
  SCInst* Copy(uint32_t i) {                                 // with the source's modifiers applied
    if (!inst_->GetSrcNeg(i) && !inst_->GetSrcAbs(i)) return Do(V_MOV_B32, Source(i));
    return Do(V_MAX_F32, Source(i), Source(i), KeepDenorms());
  }
  template <class A, class B>
  SCInst* Subtract(const A& a, const B& b) { return Do(V_SUB_F32, a, b, KeepDenorms()); }

  template <size_t count>
  SCInst* Polynomial(const float (&coefficients)[count], const SCInst* x) {
    // Horner's scheme, highest power first: the eight numbers of kArc make a polynomial of degree
    // 7. The first step needs two coefficients.
    SCInst* sum = Do(V_MAD_LEGACY_F32, coefficients[0], x, coefficients[1]);
    for (uint32_t i = 2; i < count; ++i) sum = Do(V_MAD_LEGACY_F32, sum, x, coefficients[i]);
    return sum;
  }

  // With t = |x|: acos(t) = sqrt(1 - t) * p(t).
  SCInst* Arc(bool isSine) {
    constexpr float kArc[] = {-0.0013162509f, 0.0069485549f, -0.0176127441f, 0.0313576534f,
                              -0.0503774807f, 0.0890189707f, -0.2146014720f, kHalfPi};
    SCInst *x = Copy(0), *size = Absolute(x);
    SCInst* rest = Subtract(1.0f, size);
    SCInst* result = Do(V_MUL_F32, Polynomial(kArc, size), Do(V_SQRT_F32, rest));   // of more than 1: no number
    SCInst* negative = Compare(V_CMP_F32, x, CondLess, 0, KeepDenorms());
    // asin is pi/2 - acos, and acos(-t) is pi - acos(t). For x = -0.5 the result so far is
    // acos(0.5) = 1.0472, which gives -0.5236 for the sine and 2.0944 for the cosine.
    if (isSine) return Select(negative, Subtract(result, kHalfPi), Subtract(kHalfPi, result));
    return Select(negative, Subtract(kPi, result), result);
  }

  // Of -1 to 1.
  SCInst* ArcPolynomial(const SCInst* x) {
    constexpr float kTangent[] = {0.0030478903f,  -0.0170865543f, 0.0447556637f,  -0.0771712661f, 0.1075976342f,
                                  -0.1423869580f, 0.1999748647f,  -0.3333331048f, 1.0f};
    return Do(V_MUL_LEGACY_F32, x, Polynomial(kTangent, Do(V_MUL_LEGACY_F32, x, x)));
  }

  SCInst* ArcTangent() {
    SCInst *x = Copy(0), *size = Absolute(x);
    // atan(s) is pi/2 - atan(1/s), which brings sizes above 1 into the polynomial's range: 2
    // becomes 0.5, whose arc 0.4636 gives 1.1071. The sign of x returns at the end.
    SCInst* large = Compare(V_CMP_F32, size, CondGreater, 1.0f);
    SCInst* arc = ArcPolynomial(Select(large, Do(V_RCP_F32, size), size));
    return Do(V_XOR_B32, Do(V_AND_B32, kSign, x), Select(large, Subtract(kHalfPi, arc), arc));
  }

  SCInst* ArcTangentOfTwo() {
    // The smaller size is divided by the larger, so the quotient stays within 0 to 1, and the
    // quadrant comes back in steps. For y = -2 and x = -1 the quotient is 0.5 and its arc 0.4636;
    // the swap makes it 1.1071, the negative x 2.0344, and the sign of y -2.0344.
    SCInst *y = Copy(0), *x = Copy(1), *sizeY = Absolute(y), *sizeX = Absolute(x);
    SCInst* less = Compare(V_CMP_F32, sizeX, CondLess, sizeY, KeepDenorms());
    SCInst* quotient = Do(V_MUL_LEGACY_F32, Select(less, sizeX, sizeY), Do(V_RCP_F32, Select(less, sizeY, sizeX)));
    SCInst* equal = Compare(V_CMP_F32, sizeX, CondEqual, sizeY, KeepDenorms());   // both may be infinite
    // Two infinities would give infinity times 0, which the legacy product makes 0 instead of 1.
    // Two zeros also take 1 here, and the test of y below corrects them.
    SCInst* arc = ArcPolynomial(Select(equal, 1.0f, quotient));
    arc = Select(less, Subtract(kHalfPi, arc), arc);
    arc = Select(Compare(V_CMP_F32, sizeY, CondEqual, 0, KeepDenorms()), 0, arc);
    // An integer compare sees the sign bit, so -0 counts as negative: y = 0 with x = -0 gives pi.
    arc = Select(Compare(V_CMP_I32, x, CondLess, 0), Subtract(kPi, arc), arc);
    arc = Do(V_XOR_B32, Do(V_AND_B32, kSign, y), arc);
    // Both sizes are at least 0, so even two infinities add up to infinity, and a NaN in the sum
    // can only come from a source. The selects above may have hidden it.
    SCInst* sum = Do(V_ADD_F32, sizeX, sizeY, KeepDenorms());  // no number when either isn't one
    return Select(Compare(V_CMP_CLASS_F32, sum, CondClass, NaNs), sum, arc);
  }

  // Half the sum or difference of e^x and e^-x.
  SCInst* Hyperbolic(bool isSine) {
    SCInst* x = Do(V_MUL_F32, kLog2E, Source(0));
    SCInst *up = Do(V_EXP_F32, x), *down = Do(V_EXP_F32, x);
    down->SetSrcNeg(0, true);
    return Do(V_MUL_F32, 0.5f, Do(isSine ? V_SUB_F32 : V_ADD_F32, up, down));
  }

  // (1 - e^-2x) / (1 + e^-2x), which is -1 where that overflows.
  SCInst* HyperbolicTangent() {
    SCInst* power = Do(V_EXP_F32, Do(V_MUL_F32, -2 * kLog2E, Source(0)));
    SCInst* quotient = Do(V_MUL_F32, Do(V_SUB_F32, 1.0f, power), Do(V_RCP_F32, Do(V_ADD_F32, 1.0f, power)));
    // 0x5F800000 is 2^64. Beyond it the 1 is lost in both sums and the quotient is -1 anyway,
    // while an infinite power would give infinity times 0, which is no number.
    return Select(Compare(V_CMP_F32, power, CondGreater, 0x5F800000), -1.0f, quotient);
  }

  // Of the size of x; 0 has the lowest number. Chips without halves round once, at the end.
  SCInst* HalfLogarithm() {
    const bool native = Native(V_LOG_F16);
    SCInst* x = native ? Do(V_LOG_F16, Source(0)) : Do(V_CVT_F32_F16, Source(0));
    x->SetSrcNeg(0, false), x->SetSrcAbs(0, true);
    SCInst* result = native ? Do(V_MUL_F16, 0x398C, x) : Do(V_CVT_F16_F32, Do(V_MUL_F32, 0x3F318000, Do(V_LOG_F32, x)));
    if (e.compiler->IsSwitchOn(Switch::NoDivideBoundsCheck)) return result;
    // Denormals are kept in this compare, so a tiny half isn't taken for 0. The constant 0xFBFF is
    // -65504.
    return Select(Compare(V_CMP_F16, Source(0), CondEqual, 0, KeepDenorms()), 0xFBFF, result);
  }

  // The functions take revolutions, and only those near 0. Of a negative number these are negative, too: one that is a
  // little less than 0 would lose most of its bits as one that is a little less than 1.
  SCInst* WithinOneTurn(SCInst* turns, uint32_t fraction, uint32_t sign) {
    // The fraction is taken of |turns|. The mask sign - 1 has the bits below the sign, so the
    // insert joins the fraction's bits with the sign of turns: -1.25 gives 0.25 and then -0.25.
    SCInst* part = Do(fraction, turns);
    part->SetSrcAbs(0, true);
    return Do(V_BFI_B32, sign - 1, part, turns);
  }
  SCInst* OfRadians() {
    SCInst* turns = Do(V_MUL_F32, 0.15915494f, Source(0));
    if (e.target->TrigNeedsRangeReduction() && !e.compiler->IsSwitchOn(Switch::NoPiReduceF32))
      turns = WithinOneTurn(turns, V_FRACT_F32, 0x80000000);
    return Do(inst_->opcode == V_SIN_RAD_F32 ? V_SIN_F32 : V_COS_F32, turns);
  }
  SCInst* OfHalfRadians() {
    SCInst* turns = Do(V_MUL_F16, 0x3118, Source(0));
    if (e.target->TrigNeedsRangeReduction() && !e.compiler->IsSwitchOn(Switch::NoPiReduceF16))
      turns = WithinOneTurn(turns, V_FRACT_F16, 0x8000);
    return Do(inst_->opcode == V_SIN_RAD_F16 ? V_SIN_F16 : V_COS_F16, turns);
  }
};

// ---- Doubles

class Doubles : public Steps {
 public:
  using Steps::Steps;

  SCInst* Round() {
    SCInst* x = Copy();
    switch (inst_->opcode) {
      case V_TRUNC_F64: return Truncated(x);
      case V_FLOOR_F64: return Moved(x, CondLess, 0xBFF00000);
      case V_CEIL_F64: return Moved(x, CondGreater, 0x3FF00000);
    }
    // To the nearest: 2^52 with x's sign leaves no room for a fraction.
    SCInst* sign = Do(V_AND_B32, kSign, Half(x, 1));
    // At that size the last bit of a double is worth 1, so the first addition rounds, by default
    // with halves to even: 2.5 becomes 2 and 3.5 becomes 4. The second takes the shift away again.
    SCInst* shift = Join(Do(V_MOV_B32, 0), Do(V_OR_B32, 0x43300000, sign));
    SCInst* back = Do(V_ADD_F64, Do(V_ADD_F64, x, shift, KeepDenorms()), Negated{shift}, KeepDenorms());
    SCInst* size = Do(V_AND_B32, 0x7FFFFFFF, Half(x, 1));
    // From 2^52 on a double has no fraction and is kept. Infinities and NaNs have larger exponents
    // and are kept, too.
    SCInst* whole = Compare(V_CMP_I32, size, CondGreaterEqual, 0x43300000);
    // For -0.3 the sum comes back as +0, so the sign is put in once more.
    return Join(Select(whole, Half(x, 0), Half(back, 0)), Select(whole, Half(x, 1), Do(V_OR_B32, sign, Half(back, 1))));
  }

  SCInst* FromInteger(bool isSigned) {
    // The constant is 2^32, and the result high * 2^32 + low. Both conversions are exact, so only
    // the fused step rounds. The lower half is unsigned even in signed numbers: -1 is -1 * 2^32 +
    // 4294967295.
    SCInst* high = Do(isSigned ? V_CVT_F64_I32 : V_CVT_F64_U32, SourceHalf(1));
    return Do(V_FMA_F64, high, uint64_t(0x41F00000) << 32, Do(V_CVT_F64_U32, SourceHalf(0)), KeepDenorms());
  }

  // Conversions of 32 bits end at the largest number, and 0: so does their pair.
  SCInst* ToInteger(bool isSigned) {
    SCInst* x = Copy();
    if (isSigned) x = Join(Do(V_MOV_B32, Half(x, 0)), Do(V_AND_B32, 0x7FFFFFFF, Half(x, 1)));
    // The whole part of x / 2^32 is the upper half, and what remains after taking high * 2^32 away
    // is the lower one: 4294967301 gives 1 and 5. Signed numbers come here without their sign.
    SCInst* high = Do(V_CVT_U32_F64, Do(V_MUL_F64, x, uint64_t(0x3DF00000) << 32, KeepDenorms()));
    SCInst* rest = Do(V_FMA_F64, Do(V_CVT_F64_U32, high), uint64_t(0xC1F00000) << 32, x, KeepDenorms());
    SCInst* low = Do(V_CVT_U32_F64, rest);
    if (!isSigned) return Join(low, high);
    SCInst* sign = Do(V_ASHR_I32, Half(Copy(), 1), 31);      // all ones, or 0
    // (v XOR sign) - sign is v when sign is 0 and -v when it is all ones; the borrow goes on into
    // the upper half. For -5 the halves 5 and 0 become 0xFFFFFFFB, with a borrow, and 0xFFFFFFFF.
    SCInst* negated = e.list.Append(V_SUB_CO_U32, VectorTemp(), MaskTemp(), Do(V_XOR_B32, low, sign), sign);
    SCInst* upper = Do(V_SUBB_CO_U32, Do(V_XOR_B32, high, sign), sign, negated->GetDst(1));
    // A size of 2^63 or more sets the top bit of high. The result is then 0x7FFFFFFFFFFFFFFF, or
    // 0x8000000000000000 for negative numbers, which is exact for -2^63 itself.
    SCInst* large = Compare(V_CMP_I32, high, CondLess, 0);
    return Join(Select(large, Do(V_NOT_B32, sign), negated), Select(large, Do(V_XOR_B32, 0x7FFFFFFF, sign), upper));
  }

 private:
  SCInst* Copy() {                                           // with the source's modifiers applied
    if (!inst_->GetSrcNeg(0) && !inst_->GetSrcAbs(0)) return Do(V_MOV_B64, Source(0));
    return Do(V_MAX_F64, Source(0), Source(0), KeepDenorms());
  }

  // The bits behind the point go.
  SCInst* Truncated(const SCInst* x) {
    SCInst* exponent = Do(V_SUB_I32, Do(V_BFE_U32, Half(x, 1), 20, 11), 1023);
    // Moved right by the exponent, the mask of 52 fraction bits covers just those worth less than
    // 1. For 5.75 the exponent is 2, so 50 bits remain, and clearing them leaves 5.
    SCInst* fraction = Do(V_LSHR_B64, uint64_t(0x000FFFFFFFFFFFFF), exponent);
    // Below exponent 0 nothing but the sign is kept, so -0.3 gives -0. Above 51 there is nothing
    // to clear, which holds for infinities and NaNs, too. In both cases the shifted mask isn't
    // used.
    SCInst* small = Compare(V_CMP_I32, exponent, CondLess, 0);
    SCInst* whole = Compare(V_CMP_I32, exponent, CondGreater, 51);
    auto half = [&](uint32_t i, const auto& below1) {
      SCInst* kept = Do(V_AND_B32, Half(x, i), Do(V_NOT_B32, Half(fraction, i)));
      return Select(whole, Half(x, i), Select(small, below1, kept));
    };
    return Join(half(0, 0), half(1, Do(V_AND_B32, kSign, Half(x, 1))));
  }

  // … and what lies on that side of 0 and isn't whole moves by one. Adding -0 changes nothing.
  SCInst* Moved(const SCInst* x, SCCondition side, uint32_t one) {
    SCInst* whole = Truncated(x);
    // For a floor, -2.5 is cut to -2; it is below 0 and differs from that, so -1 is added. 2.5
    // just stays 2.
    SCInst* moves = e.list.Append(LANEMASK_AND, MaskTemp(), Compare(V_CMP_F64, x, side, uint64_t(0), KeepDenorms()),
                                  Compare(V_CMP_F64, x, CondNotEqual, whole, KeepDenorms()));
    return Do(V_ADD_F64, whole, Join(Do(V_MOV_B32, 0), Select(moves, one, kSign)), KeepDenorms());
  }
};

// ---- Results for special sources

class Bounded : public Steps {
 public:
  using Steps::Steps;

  SCInst* Run() {
    switch (inst_->opcode) {
      case V_RCP_CLAMP_F32: return InRange(Base(V_RCP_F32));
      case V_RSQ_CLAMP_F32: return InRange(Base(V_RSQ_F32));
      case V_RCP_LEGACY_F32: return ForZero(0, Base(V_RCP_F32));
      case V_RSQ_LEGACY_F32: return ForZero(0, Base(V_RSQ_F32));
      case V_LOG_CLAMP_F32: case V_LOG_LEGACY_F32: return ForZero(kLowest, Base(V_LOG_F32));
      case V_RSQ_CLAMP_F64: return InRange64(Do(V_RSQ_F64, Source(0)));
      case V_MULLIT_F32: return Lit();
    }
    e.compiler->FatalError(SCFatalInternal);
  }

 private:
  SCInst* Base(uint32_t opcode) { return Do(opcode, Source(0)); }
  SCInst* InRange(SCInst* x) { return Do(V_MED3_F32, x, kLowest, kHighest); }
  // To these functions denormals are zeros, whatever the program wants.
  SCInst* ForZero(uint32_t value, SCInst* otherwise) {
    constexpr uint32_t kZeros = MinusZero | PlusZero | MinusDenormal | PlusDenormal;
    // The plain compare sees flushed denormals as 0. Where the switch keeps them it wouldn't, so
    // the class compare names them.
    SCInst* isZero = e.compiler->IsSwitchOn(Switch::KeepF32Denorms)
                         ? Compare(V_CMP_CLASS_F32, Source(0), CondClass, kZeros)
                         : Compare(V_CMP_F32, Source(0), CondEqual, 0);
    return Select(isZero, value, otherwise);
  }
  // A product that is the lowest number unless its second factor and source 2 are what lighting allows.
  SCInst* Lit() {
    // The lower seven class bits: NaNs and all numbers up to +0, including the negative normal
    // ones. Source 2 has to be greater than 0.
    constexpr uint32_t kNotPositive = 0x7F;
    SCInst* product = Do(V_MUL_LEGACY_F32, Source(0), Source(1), KeepDenorms());
    product = Select(Compare(V_CMP_F32, Source(1), CondEqual, kLowest), kLowest, product);
    product =
        Select(Compare(V_CMP_CLASS_F32, Source(1), CondClass, NaNs | MinusInfinity | MinusDenormal), kLowest, product);
    return Select(Compare(V_CMP_CLASS_F32, Source(2), CondClass, kNotPositive), kLowest, product);
  }
  SCInst* InRange64(SCInst* x) {                             // only a zero's root is infinite
    SCInst* zero = Compare(V_CMP_CLASS_F64, Source(0), CondClass, MinusZero | PlusZero);
    // The infinite root has the sign of its zero, and the largest finite number takes that sign
    // over.
    SCInst* highest = Do(V_OR_B32, 0x7FEFFFFF, Do(V_AND_B32, kSign, Half(x, 1)));
    return Join(Select(zero, -1, Half(x, 0)), Select(zero, highest, Half(x, 1)));
  }
};

// x - floor(x) may round up to 1 when x is a little less than 0. Pixels don't mind.
class Fraction : public Steps {
 public:
  using Steps::Steps;

  SCInst* Run() {
    const bool wide = inst_->row().dstSize == 8;
    const SCInstVectorAlu* old = inst_->AsVectorAlu();
    const auto denorms = Set(&SCInstVectorAlu::denormMode, old->denormMode);
    const bool isExact = wide || e.compiler->stage() != SCStagePS;
    SCInst* fraction = nullptr;
    if (isExact && e.target->IsFennicGeneration() && old->roundMode != 4) {
      SCInst* floor = Do(wide ? V_FLOOR_F64 : V_FLOOR_F32, Source(0), denorms);
      fraction = wide ? Do(V_ADD_F64, Source(0), Negated{floor}, denorms) : Do(V_SUB_F32, Source(0), floor, denorms);
    } else {
      fraction = Do(wide ? V_FRACT_RAW_F64 : V_FRACT_RAW_F32, Source(0), denorms);
      fraction->AsVectorAlu()->roundMode = old->roundMode;
      const bool isPositive = inst_->GetSrcAbs(0) && !inst_->GetSrcNeg(0);
      // On one generation the chip's own fraction is trusted only if the source can't be negative:
      // an absolute value without a minus.
      const bool isBounded = !e.target->IsFennicGeneration() && (!e.target->IsEskelGeneration() || isPositive);
      if (isBounded || !isExact) return fraction;
    }
    // The limit is the largest number below 1: as a float, -1e-10 minus its floor -1 rounds to 1
    // and ends at 0.99999994.
    SCInst* bounded = wide ? Do(V_MIN_F64, uint64_t(0x3FEFFFFFFFFFFFFF), fraction, denorms)
                           : Do(V_MIN_F32, 0x3F7FFFFF, fraction, denorms);
    if (!e.compiler->shaderInfo->AllowsInstInCurrentMode(inst_)) return bounded;                     // no NaN comes here
    // The minimum of a NaN and a number is the number, so a NaN would come out just below 1. The
    // test looks at the unlimited fraction and puts the NaN back.
    SCInst* number = Compare(wide ? V_CMP_CLASS_F64 : V_CMP_CLASS_F32, fraction, CondClass, NaNs);
    if (!wide) return Select(number, fraction, bounded);
    return Join(Select(number, Half(fraction, 0), Half(bounded, 0)), Select(number, Half(fraction, 1), Half(bounded, 1)));
  }

  // That of infinities and zeros is a zero with the source's sign.
  SCInst* WithSpecials() {
    constexpr uint32_t kSpecial = MinusInfinity | MinusZero | PlusZero | PlusInfinity;
    switch (inst_->opcode) {
      case V_FRACT_IZ_F16: {
        SCInst* special = Compare(V_CMP_CLASS_F16, Source(0), CondClass, kSpecial);
        // Adding -0 changes no value but applies the source's modifiers, which the AND alone would
        // miss.
        return Select(special, Do(V_AND_B32, 0x8000, Do(V_ADD_F16, Source(0), 0x8000)), Do(V_FRACT_F16, Source(0)));
      }
      case V_FRACT_IZ_F32: {
        SCInst* special = Compare(V_CMP_CLASS_F32, Source(0), CondClass, kSpecial);
        return Select(special, Do(V_AND_B32, kSign, Do(V_ADD_F32, Source(0), kSign)), Do(V_FRACT_F32, Source(0)));
      }
    }
    SCInst *special = Compare(V_CMP_CLASS_F64, Source(0), CondClass, kSpecial), *fraction = Do(V_FRACT_F64, Source(0));
    SCInst* sign = Do(V_AND_B32, kSign, Half(Do(V_ADD_F64, Source(0), uint64_t(kSign) << 32), 1));
    return Join(Select(special, 0, Half(fraction, 0)), Select(special, sign, Half(fraction, 1)));
  }
};

}  // namespace

void FinishFloat(Expander& e, SCInst* inst, SCInst* last) {
  const SCInstVectorAlu* old = inst->AsVectorAlu();
  if (old->clamp || old->outputModifier) {
    const uint32_t size = inst->row().dstSize;
    // It goes into the exponent of 1.0 in each format: 1 gives 2.0, -1 gives 0.5, and a clamp
    // alone multiplies by 1.
    const int32_t scale = old->outputModifier;               // 2^scale
    // What chips scale themselves has no negative zeros.
    if (size == 8)
      last = e.list.Append(V_FMA_F64, VectorTemp(2), last, uint64_t(0x3FF + scale) << 52, 0, KeepDenorms());
    else if (size == 2) last = e.list.Append(V_MUL_F16, VectorTemp(), 0x3C00 + scale * (1 << 10), last);
    else last = e.list.Append(V_FMA_F32, VectorTemp(), last, 0x3F800000 + scale * (1 << 23), 0);
    last->AsVectorAlu()->clamp = old->clamp;
  }
  last->SetDst(0, inst->GetDst());
  e.Replace(inst);
}

void ExpandFunction(Expander& e, SCInst* inst) {
  if (!e.target->HasHardwareOpcode(inst->opcode, false)) FinishFloat(e, inst, Function(e, inst).Run());
}

void ExpandDoubleRounding(Expander& e, SCInst* inst) {
  if (!e.target->HasHardwareOpcode(inst->opcode, false)) FinishFloat(e, inst, Doubles(e, inst).Round());
}

void ExpandBoundedFunction(Expander& e, SCInst* inst) {
  if (!e.target->HasHardwareOpcode(inst->opcode, false)) FinishFloat(e, inst, Bounded(e, inst).Run());
}

void ExpandFraction(Expander& e, SCInst* inst) {
  Fraction fraction(e, inst);
  const bool plain = inst->opcode == V_FRACT_F32 || inst->opcode == V_FRACT_F64;
  FinishFloat(e, inst, plain ? fraction.Run() : fraction.WithSpecials());
}

void ExpandWideConversion(Expander& e, SCInst* inst) {
  Doubles doubles(e, inst);
  if (inst->opcode == V_CVT_F64_I64 || inst->opcode == V_CVT_F64_U64)
    return FinishFloat(e, inst, doubles.FromInteger(inst->opcode == V_CVT_F64_I64));
  SCInst* last = doubles.ToInteger(inst->opcode == V_CVT_I64_F64);
  // An integer only takes over the destination; scaling it as a float would spoil its bits.
  last->SetDst(0, inst->GetDst());
  e.Replace(inst);
}

}  // namespace sc
