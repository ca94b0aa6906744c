// Quotients and roots of floats. The chip only estimates them; what must be exact is refined by Newton's steps on
// numbers that were scaled so that no step overflows or loses bits.
#include <cmath>

#include "sc/expand/functions.h"
#include "sc/expand/steps.h"

namespace sc {

using namespace op;

namespace {

constexpr uint64_t kOne64 = uint64_t(0x3FF00000) << 32;
constexpr uint32_t kLowest = 0xFF7FFFFF, kHighest = 0x7F7FFFFF;

// How the steps of a division treat denormals, by what the division itself does (SCInstVectorAlu::denormMode).
struct DivisionDenormModes {
  uint8_t scaling, refining, last;
};
DivisionDenormModes ModesOf(const SCInstVectorAlu* division) {
  // The mode passes through two tables: the first folds it onto another mode, the second gives the
  // modes of the steps. For a precise division, mode 6 becomes 2 and so {4, 4, 2}. denormMode must
  // be below 10.
  constexpr uint8_t kOther[10] = {0, 1, 2, 3, 4, 9, 2, 4, 8, 9};
  const uint8_t mode = kOther[division->denormMode];
  if (division->opcode == V_DIV_SCALED_F32) {
    constexpr DivisionDenormModes kRows[10] = {{4, 4, 4}, {1, 1, 1}, {4, 4, 2}, {8, 4, 3}, {4, 4, 4},
                                               {4, 4, 4}, {4, 4, 4}, {4, 4, 4}, {8, 8, 8}, {4, 4, 4}};
    return kRows[mode];
  }
  constexpr DivisionDenormModes kRows[10] = {{4, 4, 4}, {8, 4, 1}, {4, 4, 2}, {8, 4, 3}, {4, 4, 4},
                                             {4, 4, 4}, {4, 4, 4}, {4, 4, 4}, {8, 4, 1}, {4, 4, 4}};
  return kRows[mode];
}

// Run picks a method by opcode. Each method builds its steps and returns the instruction that
// holds the quotient; Run gives that the old clamp and output modifier and hands it to Finish.
class Division : public Steps {
 public:
  using Steps::Steps;

  void Run() {
    const SCInstVectorAlu* old = inst_->AsVectorAlu();
    SCInst* last = nullptr;
    switch (inst_->opcode) {
      case V_DIV_CLAMP_F32: last = ByReciprocal(); break;
      case V_DIV_F32: case V_DIV_FF_F32: last = inst_->GetSrc(1)->IsImm() ? ByConstant() : ByReciprocal(); break;
      case V_DIV_F16: last = Do(V_MUL_F16, Source(0), Do(V_RCP_F16, Source(1))); break;
      case V_DIV_PRECISE_F16: last = Exact16(); break;
      case V_DIV_SCALED_F32: last = Scaled(); break;
      case V_DIV_PRECISE_F32: last = Exact32(); break;
      case V_DIV_F64: last = Exact64(); break;
    }
    // When the reciprocal is itself the quotient, a limit or a selection may still follow it, so
    // modified_ names the reciprocal instead of the last instruction.
    SCInstVectorAlu* modified = (modified_ ? modified_ : last)->AsVectorAlu();
    modified->clamp = old->clamp, modified->outputModifier = old->outputModifier;
    Finish(last);
  }

 private:
  SCInst* modified_ = nullptr;                               // what clamps and scales, unless the last one does
  using Mode = FieldValue<SCInstVectorAlu, uint8_t, uint8_t>;
  static Mode Denorms(uint8_t mode) { return {&SCInstVectorAlu::denormMode, mode}; }

  // A constant source with its modifiers applied.
  float Constant(uint32_t i) const {
    float x;
    memcpy(&x, &inst_->GetSrc(i)->immLow, 4);
    // The absolute value comes first: with both modifiers, -3 gives -|-3| = -3.
    if (inst_->GetSrcAbs(i)) x = fabsf(x);
    return inst_->GetSrcNeg(i) ? -x : x;
  }

  SCInst* ByReciprocal() {
    SCInst *inverse = Do(V_RCP_F32, Source(1)), *factor = inverse;
    // The reciprocal of 0 is infinite and is held to the highest finite float, so 1 / 0 gives
    // 0x7F7FFFFF.
    if (inst_->opcode == V_DIV_CLAMP_F32) factor = Do(V_MED3_F32, inverse, kLowest, kHighest);
    // For a divisor of 0 or -0 the factor is 0, so 5 / 0 gives 0.
    if (inst_->opcode == V_DIV_FF_F32) factor = Select(Compare(V_CMP_F32, 0, CondEqual, Source(1)), 0, inverse);
    if (inst_->GetSrc(0)->IsImm() && fabsf(Constant(0)) == 1) {
      modified_ = inverse;
      // -1 / y is 1 / -y. Flipping the sign, not setting it, keeps a negated divisor right: -1 /
      // -y becomes 1 / y.
      if (Constant(0) < 0) inverse->SetSrcNeg(0, !inverse->GetSrcNeg(0));
      return factor;
    }
    return Do(inst_->opcode == V_DIV_CLAMP_F32 ? V_MUL_LEGACY_F32 : V_MUL_F32, Source(0), factor);
  }

  // A product. What the chip would estimate is known better here; else it is the same: denormals are zeros.
  SCInst* ByConstant() {
    auto flushed = [](float x) { return std::fpclassify(x) == FP_SUBNORMAL ? copysignf(0, x) : x; };
    const float d = flushed(Constant(1));
    // Dividing by 4 multiplies by 0.25. Dividing by 2^127 multiplies by 0, since 2^-127 is a
    // denormal, and dividing by 0 multiplies by infinity unless the opcode is V_DIV_FF_F32.
    return Do(V_MUL_F32, Source(0), d == 0 && inst_->opcode == V_DIV_FF_F32 ? 0 : flushed(1 / double(d)));
  }

  // A source with its modifiers applied, in a register of its own.
  SCInst* Copy(uint32_t i, Mode mode) {
    const bool wide = inst_->row().dstSize == 8;
    if (!inst_->GetSrcNeg(i) && !inst_->GetSrcAbs(i)) return Do(wide ? V_MOV_B64 : V_MOV_B32, Source(i));
    return Do(wide ? V_MAX_F64 : V_MAX_F32, Source(i), Source(i), mode);
  }

  // In 32 bits the quotient of halves has bits enough to round it right, once it is exact where it can be.
  SCInst* Exact16() {
    SCInst *x = Do(V_CVT_F32_F16, Source(0), KeepDenorms()), *y = Do(V_CVT_F32_F16, Source(1), KeepDenorms());
    SCInst *r = Do(V_RCP_F32, y), *q = Do(V_MUL_F32, x, r, KeepDenorms());
    // If q is too small by d, then x - y * q is y * d, and times r that is the missing d.
    SCInst* better = Do(V_FMA_F32, Do(V_FMA_F32, Negated{y}, q, x, KeepDenorms()), r, q, KeepDenorms());
    constexpr uint32_t kSpecial = 0x267;                     // no number, infinities, zeros
    // The correction would spoil these: 1 / 0 has an infinite q, and 0 * infinity is no number; -0
    // / 1 would lose its sign.
    return Do(V_CVT_F16_F32, Select(Compare(V_CMP_CLASS_F32, q, CondClass, kSpecial), q, better));
  }

  // A reciprocal of more than 2^126 would be a denormal, which the chip flushes.
  SCInst* Scaled() {
    SCInst *x = Copy(0, KeepMode()), *y = Copy(1, KeepMode());
    SCInst* size = Do(V_AND_B32, 0x7FFFFFFF, y);
    // Divisors above 2^96 are multiplied by 2^-32, and so is the product at the end. For y = 2^127
    // the chip inverts 2^95, and x * 2^-95 * 2^-32 is x * 2^-127.
    SCInst* scale = Select(Compare(V_CMP_F32, size, CondGreater, 0x6F800000), 0x2F800000, 0x3F800000);
    return Do(V_MUL_F32, Do(V_MUL_F32, x, Do(V_RCP_F32, Do(V_MUL_F32, y, scale))), scale);
  }
  static Mode KeepMode() { return Denorms(4); }

  SCInst* Exact32() {
    const DivisionDenormModes modes = ModesOf(inst_->AsVectorAlu());
    const Mode scaling = Denorms(modes.scaling), refining = Denorms(modes.refining), last = Denorms(modes.last);
    SCInst *x = Copy(0, scaling), *y = Copy(1, scaling);
    SCInst* divisor = Do(V_DIV_SCALE_F32, y, y, x, scaling);
    // The first source says which number is scaled, y above and x here; both steps need the same
    // pair y, x. The second destination is the mask that tells V_DIV_FMAS_F32 whether to scale
    // back.
    SCInst* dividend = e.list.Append(V_DIV_SCALE_F32, VectorTemp(), MaskTemp(), x, y, x, scaling);
    SCInst* r = Do(V_RCP_F32, divisor);
    // Newton's step squares the relative error: r = (1 - e) / divisor becomes (1 - e * e) /
    // divisor, so 1/1000 shrinks to 1/1000000.
    r = Do(V_FMA_F32, Do(V_FMA_F32, Negated{divisor}, r, 1.0f, refining), r, r, refining);
    SCInst* q = Do(V_MUL_F32, dividend, r, refining);
    q = Do(V_FMA_F32, Do(V_FMA_F32, Negated{divisor}, q, dividend, refining), r, q, refining);
    SCInst* rest = Do(V_FMA_F32, Negated{divisor}, q, dividend, refining);
    // V_DIV_FMAS_F32 adds the last correction, rest * r, to q. V_DIV_FIXUP_F32 needs the unscaled
    // y and x to settle zeros, infinities and NaN.
    return Do(V_DIV_FIXUP_F32, Do(V_DIV_FMAS_F32, rest, r, q, dividend->GetDst(1), last), y, x, last);
  }

  SCInst* Exact64() {
    const DivisionDenormModes modes = ModesOf(inst_->AsVectorAlu());
    const Mode scaling = Denorms(modes.scaling), refining = Denorms(modes.refining), last = Denorms(modes.last);
    SCInst *x = Copy(0, scaling), *y = Copy(1, scaling);
    SCInst* divisor = Do(V_DIV_SCALE_F64, y, y, x, scaling);
    SCInst* dividend = e.list.Append(V_DIV_SCALE_F64, VectorTemp(2), MaskTemp(), x, y, x, scaling);
    const SCOperand* scaled = dividend->GetDst(1);
    // The exponent sits in the upper half, so equal upper halves mean that a number wasn't scaled.
    // If only y was, the comparisons give 0 and 1, and the XOR is set.
    if (e.target->DivScaleConditionByCompare())              // its mask is wrong there: exactly one of the two was scaled
      scaled = e.list.Append(LANEMASK_XOR, MaskTemp(), Compare(V_CMP_I32, Half(y, 1), CondEqual, Half(divisor, 1)),
                             Compare(V_CMP_I32, Half(x, 1), CondEqual, Half(dividend, 1)))->GetDst();
    SCInst* r = Do(V_RCP_F64, divisor, refining);
    // Doubles need more bits of the reciprocal, hence two of Newton's steps where 32 bits take
    // one.
    for (uint32_t step = 0; step < 2; ++step)
      r = Do(V_FMA_F64, r, Do(V_FMA_F64, Negated{divisor}, r, kOne64, refining), r, refining);
    SCInst* q = Do(V_MUL_F64, dividend, r, refining);
    SCInst* rest = Do(V_FMA_F64, Negated{divisor}, q, dividend, refining);
    return Do(V_DIV_FIXUP_F64, Do(V_DIV_FMAS_F64, rest, r, q, const_cast<SCOperand*>(scaled), last), y, x, last);
  }
};

// g approaches the root of x and h half its reciprocal, so g * h should be 0.5; what it lacks
// corrects both. For x = 4 they approach 2 and 0.25.
class Root : public Steps {
 public:
  using Steps::Steps;

  SCInst* Run() { return inst_->opcode == V_SQRT_PRECISE_F64 ? Run64() : Run32(); }

 private:
  // Where there are none, or where they make no difference: changes of the mode take time.
  static auto AnyDenorms() { return Set(&SCInstVectorAlu::denormMode, DenormAny); }
  SCInst* Applied(uint32_t maximum, uint32_t move) {         // the source with its modifiers
    if (!inst_->GetSrcNeg(0) && !inst_->GetSrcAbs(0)) return Do(move, Source(0));
    return Do(maximum, Source(0), Source(0), KeepDenorms());
  }
  SCInst* Run32() {
    SCInst* x = Applied(V_MAX_F32, V_MOV_B32);
    SCInst* small = Compare(V_CMP_F32, x, CondLess, 0x0F800000, AnyDenorms());                      // 2^-96
    // Tiny sources are scaled up so that the differences below keep their bits. 2^-100 becomes
    // 2^-68, and its root 2^-34 times 2^-16 is 2^-50: a root halves the exponent, so 16 undoes 32.
    x = Do(V_LDEXP_F32, x, Select(small, 32, 0), KeepDenorms());
    SCInst* r = Do(V_RSQ_F32, x);
    SCInst *g = Do(V_MUL_F32, x, r, KeepDenorms()), *h = Do(V_MUL_F32, 0.5f, r, KeepDenorms());
    SCInst* error = Do(V_FMA_F32, Negated{h}, g, 0.5f, KeepDenorms());
    SCInst* better = Do(V_FMA_F32, g, error, g, KeepDenorms());
    SCInst* rest = Do(V_FMA_F32, Negated{better}, better, x, KeepDenorms());
    // One more step of Newton's: the root is about better + (x - better * better) * h.
    SCInst* root = Do(V_FMA_F32, rest, Do(V_FMA_F32, h, error, h, KeepDenorms()), better, KeepDenorms());
    // No root of a float is a denormal: even that of 2^-149 is about 2^-74.
    root = Do(V_LDEXP_F32, root, Select(small, -16, 0), AnyDenorms());
    // For 0 the estimate r is infinite and for infinity it is 0, so x * r is no number in both
    // cases. Scaling doesn't change these values, so the scaled x can be the result.
    return Select(Compare(V_CMP_CLASS_F32, x, CondClass, 0x260), x, root);                          // zeros and infinity
  }

  SCInst* Run64() {
    SCInst* x = Applied(V_MAX_F64, V_MOV_B64);
    SCInst* small = Compare(V_CMP_F64, x, CondLess, uint64_t(0x10000000) << 32, AnyDenorms());      // 2^-767
    // As in 32 bits, but by 2^256 and 2^-128: 2^-800 becomes 2^-544, its root is 2^-272, and the
    // result 2^-400.
    x = Do(V_LDEXP_F64, x, Select(small, 256, 0), KeepDenorms());
    SCInst* r = Do(V_RSQ_F64, x, KeepDenorms());
    SCInst *g = Do(V_MUL_F64, x, r, KeepDenorms()), *h = Do(V_MUL_F64, uint64_t(0x3FE00000) << 32, r, KeepDenorms());
    for (uint32_t step = 0; step < 2; ++step) {
      SCInst* error = Do(V_FMA_F64, Negated{h}, g, uint64_t(0x3FE00000) << 32, KeepDenorms());
      g = Do(V_FMA_F64, g, error, g, KeepDenorms()), h = Do(V_FMA_F64, h, error, h, KeepDenorms());
    }
    SCInst* root = Do(V_FMA_F64, Do(V_FMA_F64, Negated{g}, g, x, KeepDenorms()), h, g, KeepDenorms());
    root = Do(V_LDEXP_F64, root, Select(small, -128, 0), AnyDenorms());
    SCInst* itself = Compare(V_CMP_CLASS_F64, x, CondClass, 0x260);
    // Both halves are chosen by the same mask, so that they come from one number.
    return Join(Select(itself, Half(x, 0), Half(root, 0)), Select(itself, Half(x, 1), Half(root, 1)));
  }
};

}  // namespace

void ExpandFloatDivision(Expander& e, SCInst* inst) { Division(e, inst).Run(); }

void ExpandExactRoot(Expander& e, SCInst* inst) { FinishFloat(e, inst, Root(e, inst).Run()); }

}  // namespace sc
