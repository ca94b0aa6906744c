/*
 * Expands operations on 16-bit and packed numbers, and sums of products, where the target can't
 * run them as they stand. Narrow first looks for an equivalent 16-bit opcode that the target has,
 * and otherwise computes in 32 bits and brings the result back into range. Packed computes each
 * element on its own and joins the results, while Dot chains multiply-adds. These classes emit
 * steps and return the last one. The entry points then give that step the destination of the old
 * instruction and call e.Replace, in this order.
 */
#include "sc/expand/narrow.h"

#include "sc/core/switch_list.h"
#include "sc/expand/steps.h"

namespace sc {

using namespace op;

namespace {

// Float goes through V_CVT_F32_F16 and back through V_CVT_F16_F32. The other two extend by sign or
// by zeros, and also decide to which range a result is limited.
enum class As : uint8_t { Float, Signed, Unsigned };

// What does in 32 bits what an instruction does in fewer.
struct WideForm {
  uint16_t narrow, wide;
  As source = As::Float, result = As::Float;   // how numbers become wide, and narrow again
};
// The first row whose narrow opcode matches is used, and an opcode with neither a row nor a usable
// twin ends in a fatal error. Compares leave `result` at its default, as Widen returns their mask
// before it looks at it. Sums share V_ADD_U32 and V_SUB_U32 whatever their sign, since the bits
// are the same.
constexpr WideForm kWideForms[] = {
    {V_ACOS_F16, V_ACOS_F32},
    {V_ADD_F16, V_ADD_F32},
    {V_ADD_I16, V_ADD_U32, As::Signed, As::Signed},
    {V_ADD_U16, V_ADD_U32, As::Unsigned, As::Unsigned},
    {V_ASHRREV_I16, V_ASHRREV_I32, As::Signed, As::Signed},
    {V_ASIN_F16, V_ASIN_F32},
    {V_ATAN2_F16, V_ATAN2_F32},
    {V_ATAN_F16, V_ATAN_F32},
    {V_CEIL_F16, V_CEIL_F32},
    {V_CMP_CLASS_F16, V_CMP_CLASS_F32},
    {V_CMP_F16, V_CMP_F32},
    {V_CMP_I16, V_CMP_I32, As::Signed},
    {V_CMP_U16, V_CMP_U32, As::Unsigned},
    {V_COSH_F16, V_COSH_F32},
    {V_COS_F16, V_COS_F32},
    {V_CVT_F16_I16, V_CVT_F32_I32, As::Signed},
    {V_CVT_F16_U16, V_CVT_F32_U32, As::Unsigned},
    {V_CVT_I16_F16, V_CVT_I32_F32, As::Float, As::Signed},
    {V_CVT_U16_F16, V_CVT_U32_F32, As::Float, As::Unsigned},
    {V_EXP_F16, V_EXP_F32},
    {V_FLOOR_F16, V_FLOOR_F32},
    {V_FMA_F16, V_MAD_F32},
    {V_FMA_LEGACY_F16, V_MAD_F32},
    {V_FRACT_F16, V_FRACT_F32},
    {V_FREXP_EXP_I16_F16, V_FREXP_EXP_I32_F32, As::Float, As::Signed},
    {V_FREXP_MANT_F16, V_FREXP_MANT_F32},
    {V_LDEXP_F16, V_LDEXP_F32},
    {V_LOG_F16, V_LOG_F32},
    {V_LSHLREV_B16, V_LSHLREV_B32, As::Unsigned, As::Unsigned},
    {V_LSHRREV_B16, V_LSHRREV_B32, As::Unsigned, As::Unsigned},
    {V_MAC_F16, V_MAD_F32},
    {V_MADAK_F16, V_MAD_F32},
    {V_MADMK_F16, V_MAD_F32},
    {V_MAD_F16, V_MAD_F32},
    {V_MAD_I16, V_MAD_I32_I24, As::Signed, As::Signed},
    {V_MAD_I32_I4, V_MAD_I32_I24, As::Signed, As::Signed},
    {V_MAD_I32_I8, V_MAD_I32_I24, As::Signed, As::Signed},
    {V_MAD_LEGACY_F16, V_MAD_F32},
    {V_MAD_LEGACY_I16, V_MAD_I32_I24, As::Signed, As::Signed},
    {V_MAD_LEGACY_U16, V_MAD_U32_U24, As::Unsigned, As::Unsigned},
    {V_MAD_U16, V_MAD_U32_U24, As::Unsigned, As::Unsigned},
    {V_MAD_U32_U4, V_MAD_U32_U24, As::Unsigned, As::Unsigned},
    {V_MAD_U32_U8, V_MAD_U32_U24, As::Unsigned, As::Unsigned},
    {V_MAX3_F16, V_MAX3_F32},
    {V_MAX3_I16, V_MAX3_I32, As::Signed, As::Signed},
    {V_MAX3_U16, V_MAX3_U32, As::Unsigned, As::Unsigned},
    {V_MAX_F16, V_MAX_F32},
    {V_MAX_I16, V_MAX_I32, As::Signed, As::Signed},
    {V_MAX_U16, V_MAX_U32, As::Unsigned, As::Unsigned},
    {V_MED3_F16, V_MED3_F32},
    {V_MED3_I16, V_MED3_I32, As::Signed, As::Signed},
    {V_MED3_U16, V_MED3_U32, As::Unsigned, As::Unsigned},
    {V_MIN3_F16, V_MIN3_F32},
    {V_MIN3_I16, V_MIN3_I32, As::Signed, As::Signed},
    {V_MIN3_U16, V_MIN3_U32, As::Unsigned, As::Unsigned},
    {V_MIN_F16, V_MIN_F32},
    {V_MIN_I16, V_MIN_I32, As::Signed, As::Signed},
    {V_MIN_U16, V_MIN_U32, As::Unsigned, As::Unsigned},
    {V_MUL_F16, V_MUL_F32},
    {V_MUL_LO_I16, V_MUL_I32_I24, As::Signed, As::Signed},
    {V_MUL_LO_U16, V_MUL_U32_U24, As::Unsigned, As::Unsigned},
    {V_RCP_F16, V_RCP_F32},
    {V_RNDNE_F16, V_RNDNE_F32},
    {V_RSQ_F16, V_RSQ_F32},
    {V_SINH_F16, V_SINH_F32},
    {V_SIN_F16, V_SIN_F32},
    {V_SQRT_F16, V_SQRT_F32},
    {V_SUBREV_F16, V_SUBREV_F32},
    {V_SUB_F16, V_SUB_F32},
    {V_SUB_I16, V_SUB_U32, As::Signed, As::Signed},
    {V_SUB_U16, V_SUB_U32, As::Unsigned, As::Unsigned},
    {V_TANH_F16, V_TANH_F32},
    {V_TRUNC_F16, V_TRUNC_F32},
};

// The same operation under another name, or without a clamp.
constexpr uint16_t kTwins[][2] = {
    {V_FMA_F16, V_FMA_LEGACY_F16}, {V_MAD_F16, V_MAD_LEGACY_F16}, {V_MAD_I16, V_MAD_LEGACY_I16},
    {V_MAD_U16, V_MAD_LEGACY_U16}, {V_ADD_I16, V_ADD_U16},        {V_SUB_I16, V_SUB_U16},
    {V_MUL_LO_I16, V_MUL_LO_U16},  {V_MAD_F16, V_FMA_F16},
};

// Leaves out denormMode and highHalfMode, which callers set where they need them, since a 32-bit
// step wants other values than the old instruction had.
void CopyModes(const SCInstVectorAlu* from, SCInstVectorAlu* to) {
  to->roundMode = from->roundMode, to->ieeeMode = from->ieeeMode;
  to->outputModifier = from->outputModifier, to->clamp = from->clamp, to->precise = from->precise;
}

// Serves one instruction. The result of Run is the last step, which still writes a temporary.
class Narrow : public Steps {
 public:
  using Steps::Steps;

  SCInst* Run() {
    const SCInstVectorAlu* old = inst_->AsVectorAlu();
    const bool isFloat = inst_->row().dstType == SCTypeFloat;
    // Pairs are tried in order and in both directions, and the first opcode that the target has
    // wins. V_MAD_F16 thus tries V_MAD_LEGACY_F16 before V_FMA_F16, which is in the last pair.
    for (const uint16_t(&pair)[2] : kTwins)
      for (uint32_t i : {0, 1}) {
        // These pairs differ only in sign, which doesn't show in the low 16 bits until a clamp
        // limits them: 40000 + 30000 stops at 65535 when unsigned, but at another bound when
        // signed. So a clamp rules the twin out.
        const bool isInteger = pair[0] == V_ADD_I16 || pair[0] == V_SUB_I16 || pair[0] == V_MUL_LO_I16;
        if (pair[i] != inst_->opcode || !Native(pair[1 - i]) || (isInteger && old->clamp)) continue;
        SCInstVectorAlu* twin = Do(pair[1 - i])->AsVectorAlu();
        for (uint32_t s = 0; s < inst_->GetNumSrcOperands(); ++s) twin->CopySrcFrom(s, s, inst_);
        CopyModes(old, twin);
        twin->highHalfMode = old->highHalfMode;
        if (isFloat) twin->denormMode = old->denormMode;
        // Such a twin writes 2 bytes and takes the rest from an additional last source. With 0
        // there, the upper half is clear, as users of the old opcode expect.
        if (twin->row().keepsHalf && !inst_->row().keepsHalf && e.target->HasSubDwordFeature(SubDwordHalves)) {
          twin->dstWidth = 2;                                // what it leaves as it is must be clear
          twin->SetSrcImm(twin->GetSrcCount(), 0);
        }
        return twin;
      }
    for (const WideForm& form : kWideForms)
      if (form.narrow == inst_->opcode) return Widen(form);
    e.compiler->FatalError(SCFatalInternal);
  }

 private:
  // Sources are widened without their signs; negation and absolute value go onto the 32-bit
  // operation. After that come repairs for opcodes whose 32-bit form differs at the edges, and
  // finally the way back to 16 bits.
  SCInst* Widen(const WideForm& form) {
    const SCInstVectorAlu* old = inst_->AsVectorAlu();
    const uint32_t count = inst_->GetSrcCount();
    // Holds the sources of the longest operation in kWideForms; a row with more than four would
    // need more room.
    SCInst* sources[4];
    for (uint32_t i = 0; i < count; ++i) sources[i] = WideSource(i, form.source);
    // The smallest normal half is 2^-14, and times 2^-112 it becomes 2^-126, the smallest normal
    // number of 32 bits. Smaller halves thus land among the denormals, which the multiplication
    // must keep and not flush to zero. Zeros, infinities and NaNs stay what they are.
    if (inst_->opcode == V_CMP_CLASS_F16) {                  // what is denormal as a half must be so in 32 bits
      constexpr uint32_t kNormalOrNot = 0x198;
      const SCOperand* classes = inst_->GetSrc(1);
      // The bits of 0x198 ask for normal and denormal numbers of both signs. If a constant mask
      // has none of them, the scaling can't change the answer and is left out.
      if (!classes->IsImm() || classes->immLow & kNormalOrNot)
        sources[0] = Do(V_MUL_F32, 0x07800000, sources[0], KeepDenorms());                          // 2^-112
    }
    // The result is a mask of lanes, so nothing has to become narrow again.
    if (inst_->IsCompare()) {
      SCInst* compare = Compare(form.wide, sources[0], SCCondition(inst_->GetCondition()), sources[1]);
      for (uint32_t i : {0, 1}) compare->SetSrcNeg(i, old->GetSrcNeg(i)), compare->SetSrcAbs(i, old->GetSrcAbs(i));
      return compare;
    }
    SCInstVectorAlu* wide = Do(form.wide)->AsVectorAlu();
    for (uint32_t i = 0; i < count; ++i) {
      wide->SetSrc(i, sources[i]->GetDst());
      wide->SetSrcNeg(i, old->GetSrcNeg(i)), wide->SetSrcAbs(i, old->GetSrcAbs(i));
    }
    // Clamp and output modifier of a float act here, before the conversion to a half. An integer
    // result gets no modes; its clamp is made from separate steps further down.
    if (wide->row().dstType == SCTypeFloat) CopyModes(old, wide), wide->denormMode = DenormKeepAll;
    if (inst_->opcode == V_FREXP_EXP_I16_F16) wide = Select(IsInfinite(sources[0], true), 0, wide)->AsVectorAlu();
    if (inst_->opcode == V_FREXP_MANT_F16) {
      // An infinity is its own fraction. Multiplying by 1 instead of copying lets the negation,
      // absolute value and modes of the old instruction act on it too.
      SCInstVectorAlu* itself = Do(V_MUL_F32, sources[0], 1.0f)->AsVectorAlu();
      itself->srcNeg = wide->srcNeg, itself->srcAbs = wide->srcAbs;
      CopyModes(old, itself);
      wide = Select(IsInfinite(sources[0], false), itself, wide)->AsVectorAlu();
    }
    if (inst_->opcode == V_FRACT_F16) {                      // must not round up to 1
      // 0x3F7FE000 is 1 - 2^-11, the largest half below 1. In 32 bits the fraction of -2^-24 is 1
      // - 2^-24, which would become 1 when rounded to a half. A NaN fails the comparison and
      // passes through.
      const uint32_t most = 0x3F7FE000 + old->outputModifier * 0x800000;
      wide = Select(Compare(V_CMP_F32, wide, CondGreater, most), most, wide)->AsVectorAlu();
    }
    // Results of 32 bits, as of V_MAD_I32_I8, are complete already, and the chip clamps them
    // itself.
    if (inst_->row().dstSize == 4) {
      wide->clamp = old->clamp;
      return wide;
    }
    if (form.result == As::Float) {
      // This is where the result is rounded to a half, so the rounding mode of the old instruction
      // belongs here as well.
      SCInstVectorAlu* half = Do(V_CVT_F16_F32, wide)->AsVectorAlu();
      if (inst_->row().usesRoundMode) half->roundMode = old->roundMode, half->denormMode = DenormKeepAll;
      half->highHalfMode = old->highHalfMode;
      return half;
    }
    const bool isSigned = form.result == As::Signed, product = form.wide == V_MAD_U32_U24 || form.wide == V_MUL_U32_U24;
    if (old->clamp || form.source == As::Float) {
      // The nearest number of 16 bits. A difference of unsigned ones may be negative,
      // no sum is too large to have a sign.
      if (product || form.wide == V_CVT_U32_F32) return Do(V_MIN_U32, 65535, wide);
      // Unsigned 3 - 5 is -2 in 32 bits and becomes 0; signed 40000 becomes 32767. The unsigned
      // result now fits in 16 bits, but a negative signed one still has its upper bits set and
      // goes on to the mask below.
      wide = Do(V_MED3_I32, wide, isSigned ? -32768 : 0, isSigned ? 32767 : 65535)->AsVectorAlu();
      if (!isSigned) return wide;
    }
    return Do(V_AND_B32, 0xFFFF, wide);                      // the upper half of such a result is clear
  }

  // Chips disagree on what infinities are made of: of 16 bits they are their own fraction, and have no exponent.
  SCInst* IsInfinite(const SCInst* x, bool orNaN) {
    // 0x204 stands for the two infinities, and 0x207 adds both kinds of NaN.
    return Compare(V_CMP_CLASS_F32, x, CondClass, orNaN ? 0x207 : 0x204);
  }

  // As 32 bits. Shift amounts are numbers of four bits, and 2^n in V_LDEXP_F16 has a signed n.
  SCInst* WideSource(uint32_t i, As kind) {
    // The rows of these two opcodes describe source 0. Source 1 is an integer in both, an exponent
    // or a mask of classes, and converting it as a float would destroy it.
    if (inst_->opcode == V_LDEXP_F16 && i == 1) kind = As::Signed;
    if (inst_->opcode == V_CMP_CLASS_F16 && i == 1) kind = As::Unsigned;
    if (kind != As::Float && inst_->row().srcSize[i] == 2) return Extended(i, 2, kind == As::Signed);
    SCInst* wide = kind == As::Float ? Do(V_CVT_F32_F16, Source(i)) : Do(V_MOV_B32, Source(i));
    // Widen sets these on the wide operation. Left here as well, a negation would be applied twice
    // and vanish.
    wide->SetSrcNeg(0, false), wide->SetSrcAbs(0, false);
    const bool shifts =
        i == 0 && (inst_->opcode == V_ASHRREV_I16 || inst_->opcode == V_LSHLREV_B16 || inst_->opcode == V_LSHRREV_B16);
    // A shift of 16 bits by 17 shifts by 1, while the 32-bit one would use five bits of the amount
    // and shift by 17.
    if (shifts) return Do(V_AND_B32, 15, wide);
    // Just the two factors are this short; the third source is a full addend. The four bits 1111
    // become -1 for V_MAD_I32_I4 and 15 for V_MAD_U32_U4.
    const uint32_t bits = inst_->opcode == V_MAD_I32_I4 || inst_->opcode == V_MAD_U32_U4 ? 4
                          : inst_->opcode == V_MAD_I32_I8 || inst_->opcode == V_MAD_U32_U8 ? 8 : 0;
    return bits && i < 2 ? Do(kind == As::Signed ? V_BFE_I32 : V_BFE_U32, wide, 0, bits) : wide;
  }
};

// ---- Several numbers in a register

struct Element {
  // A packed opcode and the one that computes a single element of it. With `bytes` at 1 the
  // register holds four elements, otherwise two.
  uint16_t packed, opcode;
  uint8_t bytes = 2;
};
// Elements of 8 bits, and V_PK_ABS_I16, name a 32-bit opcode. That sends them through
// Packed::Wide, while the others go through Packed::Half.
constexpr Element kElements[] = {
    {V_PK_ADD_F16, V_ADD_F16},             {V_PK_ADD_I16, V_ADD_I16},       {V_PK_ADD_U16, V_ADD_U16},
    {V_PK_ASHRREV_I16, V_ASHRREV_I16},     {V_PK_CEIL_F16, V_CEIL_F16},     {V_PK_COS_F16, V_COS_F16},
    {V_PK_COS_RAD_F16, V_COS_RAD_F16},     {V_PK_DIV_F16, V_DIV_F16},       {V_PK_DIV_PRECISE_F16, V_DIV_PRECISE_F16},
    {V_PK_EXPE_F16, V_EXPE_F16},           {V_PK_FLOOR_F16, V_FLOOR_F16},   {V_PK_FMA_F16, V_FMA_F16},
    {V_PK_FRACT_F16, V_FRACT_F16},         {V_PK_FRACT_IZ_F16, V_FRACT_IZ_F16}, {V_PK_LN_F16, V_LN_F16},
    {V_PK_LSHLREV_B16, V_LSHLREV_B16},     {V_PK_LSHRREV_B16, V_LSHRREV_B16}, {V_PK_MAD_F16, V_MAD_F16},
    {V_PK_MAD_I16, V_MAD_I16},             {V_PK_MAD_U16, V_MAD_U16},       {V_PK_MAX_F16, V_MAX_F16},
    {V_PK_MAX_I16, V_MAX_I16},             {V_PK_MAX_U16, V_MAX_U16},       {V_PK_MED3_I16, V_MED3_I16},
    {V_PK_MED3_U16, V_MED3_U16},           {V_PK_MIN_F16, V_MIN_F16},       {V_PK_MIN_I16, V_MIN_I16},
    {V_PK_MIN_U16, V_MIN_U16},             {V_PK_MUL_F16, V_MUL_F16},       {V_PK_MUL_LO_I16, V_MUL_LO_I16},
    {V_PK_MUL_LO_U16, V_MUL_LO_U16},       {V_PK_RCP_F16, V_RCP_F16},       {V_PK_RNDNE_F16, V_RNDNE_F16},
    {V_PK_RSQ_F16, V_RSQ_F16},             {V_PK_SIN_F16, V_SIN_F16},       {V_PK_SIN_RAD_F16, V_SIN_RAD_F16},
    {V_PK_SQRT_F16, V_SQRT_F16},           {V_PK_SUB_I16, V_SUB_I16},       {V_PK_SUB_U16, V_SUB_U16},
    {V_PK_TRUNC_F16, V_TRUNC_F16},         {V_PK_ABS_I16, V_MAX_I32},       {V_PK_ABS_I8, V_MAX_I32, 1},
    {V_PK_ADD_I8, V_ADD_U32, 1},           {V_PK_ADD_U8, V_ADD_U32, 1},     {V_PK_MAX_I8, V_MAX_I32, 1},
    {V_PK_MAX_U8, V_MAX_U32, 1},           {V_PK_MIN_I8, V_MIN_I32, 1},     {V_PK_MIN_U8, V_MIN_U32, 1},
    {V_PK_MUL_LO_I8, V_MUL_I32_I24, 1},    {V_PK_MUL_LO_U8, V_MUL_U32_U24, 1}, {V_PK_SUB_I8, V_SUB_U32, 1},
    {V_PK_SUB_U8, V_SUB_U32, 1},
};

// Takes a packed instruction apart by element. Its sources are listed element by element: for two
// halves, sources 0 and 1 are the low and high half of the first operand, and 2 and 3 those of the
// second.
class Packed : public Steps {
 public:
  using Steps::Steps;

  SCInst* Run() {
    for (const Element& element : kElements) {
      if (element.packed != inst_->opcode) continue;
      // The size of the result tells whether the element is computed in 32 bits, and so needs its
      // sources extended.
      const bool whole = SCOpcodeTable::Get(element.opcode).dstSize == 4;
      auto compute = [&](uint32_t i) { return whole ? Wide(element, i) : Half(element, i); };
      // C++ doesn't fix which argument is computed first. That does no harm here, because the
      // steps of one element never read those of another.
      if (element.bytes == 2) return JoinHalves(compute(0), compute(1));
      SCInst *low = JoinBytes(compute(0), compute(1)), *high = JoinBytes(compute(2), compute(3));
      return JoinHalves(low, high);
    }
    e.compiler->FatalError(SCFatalInternal);
  }

 private:
  SCInst* JoinHalves(SCInst* low, SCInst* high) {
    // Selectors 0 to 3 name bytes of the second operand and 4 to 7 those of the first. So the
    // result has the lower two bytes of `low` and then the lower two of `high`, whatever stands
    // above them.
    if (Native(V_PERM_B32)) return Do(V_PERM_B32, high, low, 0x05040100);
    // V_BFI_B32 takes `low` where the mask has ones and the shifted `high` elsewhere, so neither
    // needs a clear upper half.
    return Do(V_BFI_B32, 0xFFFF, low, Do(V_LSHL_B32, high, 16));
  }
  // 0x12 and 0x34 give 0x3412. Bits of `high` beyond its byte remain above bit 16, where
  // JoinHalves drops them.
  SCInst* JoinBytes(SCInst* low, SCInst* high) { return Do(V_BFI_B32, 0xFF, low, Do(V_LSHL_B32, high, 8)); }

  SCInst* Half(const Element& element, uint32_t half) {
    SCInstVectorAlu* result = Do(element.opcode)->AsVectorAlu();
    // For the high half of a product and sum, sources 1, 3 and 5 become sources 0, 1 and 2, along
    // with their modifiers.
    for (uint32_t i = 0; 2 * i + half < inst_->GetNumSrcOperands(); ++i) result->CopySrcFrom(i, 2 * i + half, inst_);
    CopyModes(inst_->AsVectorAlu(), result);
    if (result->row().dstType == SCTypeFloat) result->denormMode = inst_->AsVectorAlu()->denormMode;
    return result;
  }

  // Computes one element in 32 bits. Without a clamp the bits above the element are left as they
  // come, since joining cuts them off.
  SCInst* Wide(const Element& element, uint32_t i) {
    const uint32_t each = 4 / element.bytes;
    const bool isSigned = inst_->row().srcType == SCTypeSigned;
    auto source = [&](uint32_t operand) {
      return Extended(operand * each + i, element.bytes, isSigned);
    };
    SCInst* a = source(0);
    const bool absolute = inst_->opcode == V_PK_ABS_I16 || inst_->opcode == V_PK_ABS_I8;
    // The absolute value is the larger of a and 0 - a, so -5 gives 5. For -32768 it is 32768,
    // which a clamp turns into 32767.
    SCInst* result = Do(element.opcode, a, absolute ? Do(V_SUB_U32, 0, a) : source(1));
    if (!inst_->AsVectorAlu()->clamp) return result;
    // One bit less for signed numbers: 32767 for two signed bytes, 255 for one unsigned. The
    // signed median serves both, since a negative difference of unsigned numbers then ends at 0.
    const int32_t largest = (1 << (8 * element.bytes - isSigned)) - 1;
    return Do(V_MED3_I32, result, isSigned ? -largest - 1 : 0, largest);
  }
};

// ---- Sums of products

class Dot : public Steps {
 public:
  using Steps::Steps;

  // Of the vectors that begin at two sources.
  SCInst* Sum(uint32_t a, uint32_t b, uint32_t count) {
    // Elements of one vector lie 4 bytes apart though each has only 2, so a vector that begins at
    // a low half consists of low halves only.
    auto element = [this](uint32_t i, uint32_t k) {
      const SCSource& source = inst_->src(i);
      return Part(source.opnd, source.subloc + 4 * k, 2);
    };
    // The modifiers of a source hold for its whole vector, so each product gets them again.
    auto withSigns = [&](SCInst* product) {
      for (uint32_t i : {0, 1}) {
        product->SetSrcNeg(i, inst_->GetSrcNeg(i ? b : a));
        product->SetSrcAbs(i, inst_->GetSrcAbs(i ? b : a));
      }
      return product;
    };
    SCInst* sum = withSigns(Do(V_MUL_F16, element(a, 0), element(b, 0)));
    const uint32_t add = Native(V_ADD_F16) ? V_FMA_LEGACY_F16 : V_MAD_LEGACY_F16;
    for (uint32_t k = 1; k < count; ++k) sum = withSigns(Do(add, element(a, k), element(b, k), sum));
    // Only the last step gets the modes. A clamp to 1 on the way would spoil the sum: 0.8 + 0.8 -
    // 0.9 is 0.7, but only 0.1 if the first two were cut off at 1.
    CopyModes(inst_->AsVectorAlu(), sum->AsVectorAlu());
    return sum;
  }
};

}  // namespace

// The special cases come before the general test for a native opcode, because some of them replace
// an instruction that the target does have.
void ExpandNarrow(Expander& e, SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsVectorAlu();
  if (inst->opcode == V_MUL_LO_U16 && alu->clamp && e.target->HasHardwareOpcode(V_MUL_LO_U16, false)) {
    // Adding 0 doesn't change the product, but the multiply-add obeys the clamp: 300 * 300 is
    // 90000 and gives 65535.
    e.list.Append(V_MAD_LEGACY_U16, To(inst), SrcOf(inst, 0), SrcOf(inst, 1), 0, Set(&SCInstVectorAlu::clamp, 1));
    return e.Replace(inst);  // products alone aren't held in their range
  }
  if (inst->opcode == V_MOV_B16) {                           // with these modifiers it is the maximum of itself
    // A plain move needs no work. Otherwise V_MAX_F16 is written just where the target lacks it,
    // and kWideForms has a row for it.
    if (!(alu->clamp || alu->outputModifier) || e.target->HasHardwareOpcode(V_MAX_F16, false)) return;
    e.list.Append(V_MAX_F16, To(inst), SrcOf(inst, 0), SrcOf(inst, 0), Set(&SCInstVectorAlu::clamp, alu->clamp),
                  Set(&SCInstVectorAlu::outputModifier, alu->outputModifier), Set(&SCInstVectorAlu::ieeeMode, 1));
    return e.Replace(inst);
  }
  const bool reassociates =
      e.compiler->IsSwitchOn(Switch::Reassociate) && !e.compiler->shaderInfo->AllowsInstInCurrentMode(inst);
  if (inst->opcode == V_LDEXP_F16 && reassociates && e.target->HasHardwareOpcode(V_LDEXP_F16, false)) {
    // Scaling by 3 becomes a multiplication by 2^3 = 8. The exponent is an integer, so it is
    // converted before V_EXP_F16 reads it.
    SCInst* power = e.list.Append(V_EXP_F16, VectorTemp(), e.list.Append(V_CVT_F16_I16, VectorTemp(), SrcOf(inst, 1)),
                                  Set(&SCInstVectorAlu::highHalfMode, alu->highHalfMode));
    e.list.Append(V_MUL_F16, To(inst), SrcOf(inst, 0), power, Set(&SCInstVectorAlu::clamp, alu->clamp),
                  Set(&SCInstVectorAlu::outputModifier, alu->outputModifier),
                  Set(&SCInstVectorAlu::ieeeMode, alu->ieeeMode), Set(&SCInstVectorAlu::denormMode, alu->denormMode),
                  Set(&SCInstVectorAlu::roundMode, alu->roundMode),
                  Set(&SCInstVectorAlu::highHalfMode, alu->highHalfMode));
    return e.Replace(inst);                                  // a product, which may be joined with others
  }
  // For compares the chip's opcode depends on the condition too, so the target is asked about
  // both; a negative answer means there is none.
  if (e.target->HasHardwareOpcode(inst->opcode, false) ||
      (inst->IsCompare() && e.target->GetCompareOpcode(inst->opcode, inst->GetCondition()) >= 0))
    return;
  SCInst* last = Narrow(e, inst).Run();
  last->SetDst(0, inst->GetDst());
  e.Replace(inst);
}

void ExpandPacked(Expander& e, SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsVectorAlu();
  // An instruction that the chip has is still taken apart if it carries an output modifier, or a
  // clamp that the chip can't apply to it.
  const bool clamps = !alu->clamp || inst->CanClampOnChip();
  if (e.target->HasHardwareOpcode(inst->opcode, false) && !alu->outputModifier && clamps) return;
  SCInst* last = nullptr;
  switch (inst->opcode) {
    case V_PK_DOT2_F16: case V_PK_DOT3_F16: case V_PK_DOT4_F16: {
      Dot dot(e, inst);
      // Relies on the opcodes for 2, 3 and 4 elements being consecutive.
      const uint32_t count = inst->opcode - V_PK_DOT2_F16 + 2;
      // Sources 0 and 2 begin at the low halves of the two operands and 1 and 3 at the high ones,
      // so this makes two independent sums.
      SCInst *low = dot.Sum(0, 2, count), *high = dot.Sum(1, 3, count);
      last = e.list.Append(V_BFI_B32, VectorTemp(), 0xFFFF, low, e.list.Append(V_LSHL_B32, VectorTemp(), high, 16));
      break;
    }
    case V_PK_MAD_MIX_F16: {   // the second one writes behind the first, into the same register
      SCInst* halves[2];
      for (uint32_t k : {0, 1}) {
        halves[k] = e.list.Append(V_MAD_MIX_F16, VectorTemp(), SrcOf(inst, k), SrcOf(inst, 2 + k), SrcOf(inst, 4 + k));
        halves[k]->CopyModifiers(alu);
      }
      last = halves[1];
      // The second result goes to bytes 2 and 3. Source 3 supplies the bytes that it doesn't
      // write, which is how the first result ends up in the lower half of the same register.
      last->dstByte = last->dstWidth = 2;
      last->SetSrc(3, halves[0]->GetDst());
      break;
    }
    default: last = Packed(e, inst).Run(); break;
  }
  last->SetDst(0, inst->GetDst());
  e.Replace(inst);
}

// Expands without asking the target for a native form. The count again comes from consecutive
// opcodes, with V_DOT2_F16 as the lowest, and the two vectors begin at sources 0 and 1.
void ExpandDot(Expander& e, SCInst* inst) {
  SCInst* last = Dot(e, inst).Sum(0, 1, inst->opcode - V_DOT2_F16 + 2);
  last->SetDst(0, inst->GetDst());
  e.Replace(inst);
}

}  // namespace sc
