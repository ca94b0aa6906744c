/*
 * Answers what peephole rules need to know before a rewrite: how many bits an integer needs, which
 * kinds of float a source may hold, how a compare of constants comes out, and whether readers or
 * memory accesses stand in the way. The questions about values go from a source to its defining
 * instruction and on to that one's sources, while a budget of steps runs down at each definition.
 * The recursive parts sit in the unnamed namespace, and thin wrappers start them with kSteps.
 * Where nothing can be shown, they give the widest answer: 32 bits, FloatAny or false. A few
 * helpers instead write sources, conditions or fields of new instructions.
 */
#include "sc/peephole/operations.h"

#include <algorithm>

#include "sc/core/inst_fields.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/eval/constant_evaluator.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

// ---- Constants

uint64_t Compute(uint32_t opcode, uint64_t a, uint64_t b) {
  SCValue result;
  EvaluateVector({opcode, {a, b}}, &result);
  return result.bits;
}
// The shift is done in 64 bits so that 8-byte elements work too: a 4-byte element gives
// 0x80000000, an 8-byte one gives bit 63.
uint64_t SignBit(const SCInst* inst) { return uint64_t(1) << (8 * SCOpcodeTable::GetSrcElementSize(inst->opcode) - 1); }
void SetConstant(SCInst* inst, uint32_t i, uint64_t value) {
  if (inst->IsSrcLaneMask(i) || inst->GetSrcSizeLimit(i) == 8) inst->SetSrcImm64(i, value);
  else inst->SetSrcImm(i, value);
}

// ---- What is known of values

namespace {

// How far definitions are followed. Each has two sources, so time doubles with each step.
constexpr uint32_t kSteps = 6;

// Zero is handled apart because __builtin_clz is undefined for it. 5 needs 3 bits.
uint32_t BitsOf(uint32_t value) { return value ? 32 - __builtin_clz(value) : 0; }
// Negative values are complemented first, so that copies of the sign don't count, and one bit is
// added for the sign itself: 127 and -128 both need 8 bits, -1 needs 1.
uint32_t SignedBitsOf(uint32_t value) { return BitsOf(int32_t(value) < 0 ? ~value : value) + 1; }

// The bounds on sources and on results call each other. A step is spent when a source moves on to
// its definition, which is what ends the recursion on long chains.
uint32_t UnsignedBits(const SCInst* inst, uint32_t steps);
uint32_t SignedBits(const SCInst* inst, uint32_t steps);

// The lowest number of bits in which a source fits as it is read; 32: nothing is known.
uint32_t UnsignedSourceBits(const SCInst* inst, uint32_t i, uint32_t steps) {
  const SCSource& source = inst->src(i);
  const bool isPart = source.size < 4;
  // Negation and absolute value change the bits that the instruction sees, so a bound on the
  // operand says nothing here.
  if (inst->IsVectorAlu() && (inst->GetSrcNeg(i) || inst->GetSrcAbs(i))) return 32;
  if (source.opnd->IsImm()) {
    const uint32_t value = source.opnd->immLow;
    return BitsOf(isPart ? NarrowImmediate(value, inst->GetSrcExtend(i), source.subloc, source.size) : value);
  }
  // Extension 2 is treated as one that copies the sign: a negative part then fills the upper bits,
  // and no unsigned bound below 32 holds.
  if (isPart && inst->GetSrcExtend(i) == 2) return 32;
  const uint32_t width = std::min(8u * source.size, 32u);
  const SCInst* definition = source.opnd->GetDefInst();
  // A bound on the definition speaks of its low 4 bytes, so it is used only for reads from byte 0
  // of an operand no larger than that. Otherwise the width of the read is all that is known, such
  // as 16 for an upper half.
  if (!definition || source.subloc || !steps || source.opnd->size > 4) return width;
  return std::min(width, UnsignedBits(definition, steps - 1));
}

uint32_t SignedSourceBits(const SCInst* inst, uint32_t i, uint32_t steps) {
  const SCSource& source = inst->src(i);
  if (inst->IsVectorAlu() && (inst->GetSrcNeg(i) || inst->GetSrcAbs(i))) return 32;
  if (source.opnd->IsImm() && source.size >= 4) return SignedBitsOf(source.opnd->immLow);
  if (source.size < 4 && inst->GetSrcExtend(i) == 2) return 8 * source.size;
  // A value that fits in n unsigned bits has a zero above them, so n + 1 signed bits hold it.
  const uint32_t positive = std::min(UnsignedSourceBits(inst, i, steps) + 1, 32u);
  const SCInst* definition = source.opnd->GetDefInst();
  // A read of less than 4 bytes may cut off the copies of the sign, so the definition's signed
  // bound can't be taken over for it.
  if (!definition || source.subloc || source.size < 4 || !steps || source.opnd->size > 4) return positive;
  return std::min(positive, SignedBits(definition, steps - 1));
}

// Gives an upper bound, not the exact width. Callers may rely on the bits above it being zero; 32
// makes no promise.
uint32_t UnsignedBits(const SCInst* inst, uint32_t steps) {
  if (inst->ModifiesResult()) return 32;
  const auto bits = [&](uint32_t i) { return UnsignedSourceBits(inst, i, steps); };
  const auto shiftRight = [&](uint32_t value, uint32_t amount, bool isSigned) {
    const uint32_t known = bits(value);
    // With 32 bits the sign may be set, and an arithmetic shift would fill with ones from the top.
    // Below 32 the sign is zero and both kinds of shift agree: 16 known bits shifted by 4 leave
    // 12, and shifted by 20 leave 0. An amount that isn't constant can't make the value larger, so
    // the bound stays.
    if (isSigned && known == 32) return 32u;
    const SCOperand* by = inst->GetSrc(amount);
    return by->IsImm() ? known - std::min(known, by->immLow & 31) : known;
  };
  switch (inst->opcode) {
    // Holds just for vector register 0 of a compute shader. With 64 threads per group the largest
    // value is 63, which gives 6 bits; a group size of 0 counts as unknown.
    case INPUT_REGISTER: {   // a thread's place in its group
      const Compiler* compiler = inst->compiler();
      const bool isPlace = compiler->stage() == SCStageCS && inst->GetDst()->kind == kind::Vgpr && !inst->GetDst()->reg;
      const uint32_t threads = isPlace ? compiler->shaderInfo->GetThreadsPerGroup() : 0;
      return threads ? BitsOf(threads - 1) : 32;
    }
    case DS_READ_U8: return 8;
    case DS_READ_U16: return 16;
    // The carry can add one bit: two 8-bit values reach at most 510, which needs 9. The cap at 32
    // covers sums that wrap.
    case S_ADD_I32: case V_ADD_U32: return std::min(std::max(bits(0), bits(1)) + 1, 32u);
    // A bit must be set in both sources to survive, so the narrower source alone sets the bound.
    case S_AND_B32: case V_AND_B32: return std::min(bits(0), bits(1));
    // Minimum, maximum and select return one of their two sources, and OR and XOR set no bit above
    // the wider one. The select's third source, the mask, doesn't matter.
    case S_MAX_I32: case S_MAX_U32: case S_MIN_I32: case S_MIN_U32: case S_OR_B32: case S_XOR_B32:
    case V_MAX_I32: case V_MAX_U32: case V_MIN_I32: case V_MIN_U32: case V_OR_B32: case V_XOR_B32:
    case V_CNDMASK_B32: return std::max(bits(0), bits(1));
    case S_ASHR_I32: case V_ASHR_I32: return shiftRight(0, 1, true);
    // The REV forms have the amount in source 0 and the value in source 1.
    case V_ASHRREV_I32: return shiftRight(1, 0, true);
    case S_LSHR_B32: case V_LSHR_B32: return shiftRight(0, 1, false);
    case V_LSHRREV_B32: return shiftRight(1, 0, false);
    case S_LSHL_B32: case V_LSHL_B32:
      // Only a constant amount gives a bound: 8 bits shifted left by 3 need 11.
      return inst->GetSrc(1)->IsImm() ? std::min(bits(0) + (inst->GetSrc(1)->immLow & 31), 32u) : 32;
    case S_MOV_B32: case V_MOV_B32: return bits(0);
    // An extracted field is no wider than asked for and no wider than the source, so the source's
    // bound still holds when the width isn't constant.
    case V_BFE_U32: return inst->GetSrc(2)->IsImm() ? std::min(bits(0), inst->GetSrc(2)->immLow & 31) : bits(0);
    default: return 32;
  }
}

// Counts the sign bit. It starts from the unsigned bound plus one and improves on it where the
// opcode keeps copies of the sign.
uint32_t SignedBits(const SCInst* inst, uint32_t steps) {
  const uint32_t positive = std::min(UnsignedBits(inst, steps) + 1, 32u);
  if (inst->ModifiesResult()) return 32;
  const auto bits = [&](uint32_t i) { return SignedSourceBits(inst, i, steps); };
  const auto shiftRight = [&](uint32_t value, uint32_t amount) {
    const SCOperand* by = inst->GetSrc(amount);
    const uint32_t known = bits(value);
    // At least the sign bit remains, hence known - 1: 16 bits shifted right by 20 give 1, not 0.
    return by->IsImm() ? known - std::min(known - 1, by->immLow & 31) : known;
  };
  switch (inst->opcode) {
    case DS_READ_I8: return 8;
    case DS_READ_I16: return 16;
    case S_ADD_I32: case V_ADD_U32: return std::min({positive, std::max(bits(0), bits(1)) + 1, 32u});
    // AND takes the wider source here, unlike in the unsigned case: -1 needs just 1 signed bit,
    // yet -1 & x is x.
    case S_AND_B32: case V_AND_B32: case S_OR_B32: case V_OR_B32: case S_XOR_B32: case V_XOR_B32:
    case S_MAX_I32: case S_MIN_I32: case V_MAX_I32: case V_MIN_I32:
    case V_CNDMASK_B32: return std::min(positive, std::max(bits(0), bits(1)));
    case S_ASHR_I32: case V_ASHR_I32: return shiftRight(0, 1);
    case V_ASHRREV_I32: return shiftRight(1, 0);
    case S_MOV_B32: case V_MOV_B32: return bits(0);
    case V_BFE_I32: {
      // 0 stands for a width that is zero or not constant; neither narrows the bound.
      const uint32_t width = inst->GetSrc(2)->IsImm() ? inst->GetSrc(2)->immLow & 31 : 0;
      return width ? std::min(positive, width) : positive;
    }
    default: return positive;
  }
}

// Whether a whole 4-byte float source is sure to hold a whole number. False means that it couldn't
// be shown.
bool IsIntegral(const SCInst* inst, uint32_t i, uint32_t steps) {
  const SCOperand* operand = inst->GetSrc(i);
  if (inst->src(i).size != 4 || inst->src(i).subloc) return false;
  if (operand->IsImm()) {
    // An exponent field of 150 stands for 2^23, from which on a float has no bits left for
    // fractions. 255 is kept out because it encodes infinities and NaNs.
    const uint32_t exponent = operand->immLow >> 23 & 0xFF;
    return !operand->immLow || (exponent >= 150 && exponent < 255);
  }
  const SCInst* definition = operand->GetDefInst();
  if (!definition || !steps) return false;
  const SCInstVectorAlu* alu = definition->AsVectorAlu();
  // Negative output modifiers scale down, so 3 could become 1.5. Positive ones double or
  // quadruple, which keeps whole numbers whole.
  if (!alu || alu->outputModifier < 0 || alu->clamp) return false;
  const auto all = [&](uint32_t count) {
    for (uint32_t k = 0; k < count; ++k)
      if (!IsIntegral(definition, k, steps - 1)) return false;
    return true;
  };
  // Source negation and absolute value need no check, since they keep whole numbers whole. For the
  // select, all(2) leaves out the mask.
  switch (definition->opcode) {
    case V_ADD_F32:
    case V_SUB_F32:
    case V_MUL_F32:
    case V_MUL_LEGACY_F32:
    case V_CNDMASK_B32:
    case V_MAX_F32:
    case V_MIN_F32:
    case V_MAX_LEGACY_F32: case V_MIN_LEGACY_F32: return all(2);
    case V_FMA_F32:
    case V_MAD_F32:
    case V_MAD_LEGACY_F32:
    case V_MAX3_F32:
    case V_MED3_F32:
    case V_MIN3_F32: return all(3);
    // These round, convert from integers or give a face number, so their sources needn't be
    // followed.
    case V_CUBEID_F32:
    case V_CEIL_F32: case V_FLOOR_F32: case V_RNDNE_F32: case V_TRUNC_F32: case V_CVT_F32_I32: case V_CVT_F32_U32:
    case V_CVT_F32_UBYTE0: case V_CVT_F32_UBYTE1: case V_CVT_F32_UBYTE2: case V_CVT_F32_UBYTE3: return true;
    default: return false;
  }
}

// ---- Floats

uint32_t KindsOfImmediate(uint64_t value, uint32_t bytes) {
  // Sorts a constant by its bits. Ordinary positive numbers have no flag of their own: 1.0 gives
  // 0, -1.0 gives FloatNegative, and negative infinity gives both FloatNegative and FloatInfinity.
  const uint32_t fractionBits = bytes == 2 ? 10 : bytes == 4 ? 23 : 52;
  const uint64_t sign = uint64_t(1) << (8 * bytes - 1), fraction = (uint64_t(1) << fractionBits) - 1;
  const uint64_t infinity = (sign - 1) & ~fraction, magnitude = value & (sign - 1);
  const uint32_t negative = value & sign ? FloatNegative : 0;
  // NaNs are the magnitudes above infinity, and the top fraction bit tells them apart: for 4
  // bytes, 0x7FC00000 is quiet and 0x7F800001 is signaling. Their sign is dropped.
  if (magnitude > infinity) return magnitude >> (fractionBits - 1) & 1 ? FloatQuiet : FloatSignaling;
  if (!magnitude) return negative ? FloatNegativeZero : FloatZero;
  return negative | (magnitude == infinity ? FloatInfinity : 0) | (magnitude <= fraction ? FloatDenormal : 0);
}

uint32_t SourceKinds(const SCInst* inst, uint32_t i, uint32_t steps);

// Gives the set of kinds that may occur. Rules build on the flags that are missing, so an opcode
// may be added here only with every kind that it can produce.
uint32_t ResultKinds(const SCInst* inst, uint32_t steps) {
  if (inst->ModifiesResult()) return FloatAny;
  const auto kinds = [&](uint32_t i) { return steps ? SourceKinds(inst, i, steps - 1) : uint32_t(FloatAny); };
  switch (inst->opcode) {
    case V_CVT_F32_U32: case V_CVT_F64_U32: case V_CVT_F32_UBYTE0: case V_CVT_F32_UBYTE1: case V_CVT_F32_UBYTE2:
    case V_CVT_F32_UBYTE3: case V_CUBEID_F32: return FloatZero;
    // 65535 lies above the largest half, 65504, and can round to infinity. Signed 16-bit values
    // stay within range, so the case below has no such flag.
    case V_CVT_F16_U16: return FloatZero | FloatInfinity;
    case V_CVT_F32_I32: case V_CVT_F64_I32: case V_CVT_F16_I16: return FloatZero | FloatNegative;
    case V_CVT_F16_F32: case V_CVT_PKRTZ_F16_F32: return FloatAny & ~FloatSignaling;
    case V_CVT_F32_F16: {
      const uint32_t half = kinds(0) & ~FloatDenormal;   // it becomes an ordinary number, or a zero
      // The conversion turns a signaling NaN into a quiet one, so the flag moves over instead of
      // just being cleared.
      return (half & FloatSignaling ? half | FloatQuiet : half) & ~FloatSignaling;
    }
    case V_MOV_B32: return kinds(0);
    case V_CNDMASK_B32: return kinds(0) | kinds(1);
    case V_ADD_F32: case V_SUB_F32: case V_ADD_F64: {
      const uint32_t a = kinds(0), b = kinds(1);
      // Besides NaN sources, infinities of opposite effect make a NaN. Signs aren't looked at: two
      // sources that may both be infinite are enough to give up.
      return (a | b) & FloatNaN || a & b & FloatInfinity ? FloatAny : FloatAny & ~FloatNaN;
    }
    case V_MUL_F32: case V_MUL_F64: {
      // Denormals count as zeros because they may be flushed to zero, and zero times infinity is a
      // NaN.
      constexpr uint32_t kZeros = FloatZero | FloatNegativeZero | FloatDenormal;
      const uint32_t a = kinds(0), b = kinds(1);
      const bool meet = (a & FloatInfinity && b & kZeros) || (b & FloatInfinity && a & kZeros);
      return (a | b) & FloatNaN || meet ? FloatAny : FloatAny & ~FloatNaN;
    }
    default: return FloatAny;
  }
}

uint32_t SourceKinds(const SCInst* inst, uint32_t i, uint32_t steps) {
  const SCSource& source = inst->src(i);
  // A size limit of 0 means that there is none, and the source's own size counts.
  const uint32_t limit = inst->GetSrcSizeLimit(i), bytes = limit ? limit : source.size;
  uint32_t kinds = FloatAny;
  if (source.opnd->IsImm()) {
    kinds = KindsOfImmediate(source.opnd->imm, bytes);
  } else if (const SCInst* definition = source.opnd->GetDefInst()) {
    const bool isPacked = definition->opcode == V_CVT_PKRTZ_F16_F32;
    // Either half of a packed pair may be looked at by itself. Any other result has to be read
    // from its first byte and in the format in which it was written; the bits of a 4-byte float
    // say nothing about a half.
    if (isPacked ? bytes == 2 : !source.subloc && source.size >= bytes && definition->IsVectorAlu() &&
                                    definition->row().dstSize == bytes)
      kinds = ResultKinds(definition, steps);
  }
  if (!inst->IsVectorAlu()) return kinds;
  constexpr uint32_t kSigned = FloatNegativeZero | FloatNegative;
  // Absolute value is applied before negation, so this order matters. A negative zero becomes a
  // positive one, and other negative numbers become ordinary ones, which have no flag.
  if (inst->GetSrcAbs(i)) kinds = (kinds & ~kSigned) | (kinds & FloatNegativeZero ? FloatZero : 0);
  if (!inst->GetSrcNeg(i)) return kinds;
  // Negation swaps the two zeros. FloatNegative is set in any case, because no flag could tell
  // that ordinary positive numbers are absent.
  return (kinds & ~FloatZero & ~kSigned) | FloatNegative | (kinds & FloatZero ? FloatNegativeZero : 0) |
         (kinds & FloatNegativeZero ? FloatZero : 0);
}

}  // namespace

uint32_t FloatKinds(const SCInst* inst, uint32_t i) { return SourceKinds(inst, i, kSteps); }
// Gives the kinds that the instruction may flush. An opcode without a denormal mode counts as one
// that flushes; the test for that comes first, so its mode field isn't read.
uint32_t FlushedKinds(const SCInst* inst) {
  const bool hasMode = inst->compiler()->targetInfo->IsSpecialFlagOpcode(inst->opcode);
  return hasMode && DenormModeAllows(DenormKeepAll, inst->AsVectorAlu()->denormMode) ? 0 : FloatDenormal;
}
bool FitsUnsignedBits(const SCInst* inst, uint32_t i, uint32_t n) { return UnsignedSourceBits(inst, i, kSteps) <= n; }
bool FitsSignedBits(const SCInst* inst, uint32_t i, uint32_t n) { return SignedSourceBits(inst, i, kSteps) <= n; }
bool ProducesUnsignedBits(const SCInst* inst, uint32_t n) { return UnsignedBits(inst, kSteps) <= n; }
bool ProducesSignedBits(const SCInst* inst, uint32_t n) { return SignedBits(inst, kSteps) <= n; }
bool IsIntegralFloat(const SCInst* inst, uint32_t i) { return IsIntegral(inst, i, kSteps); }

// Constants, scalar registers and missing operands all pass. Scalar instructions answer false
// whatever they read.
bool HasNoVectorSources(const SCInst* inst) {
  if (inst->IsScalar()) return false;
  for (const SCSource& source : inst->srcs())
    if (source.opnd && source.opnd->IsVectorRegister()) return false;
  return true;
}

// Splits 64 lanes into 4 rows of 4 banks of 4 lanes. Row r, bank b is the group of four bits at 16
// * r + 4 * b.
BankRowMask ComputeBankRowMask(uint64_t lanes) {
  BankRowMask mask;
  for (uint32_t row = 0; row < 4; ++row)
    for (uint32_t bank = 0; bank < 4; ++bank)
      if (lanes >> (16 * row + 4 * bank) & 15) mask.rows |= 1 << row, mask.banks |= 1 << bank;
  // Two masks can only express all chosen banks in all chosen rows, so that selection is rebuilt
  // and compared. 0x000F000F is valid with rows 3 and banks 1. 0x00F0000F gives rows 3 and banks
  // 3, which would select 0x00FF00FF, so it is not; nor is a group with only some of its four
  // lanes.
  uint64_t selected = 0;
  for (uint32_t row = 0; row < 4; ++row)
    for (uint32_t bank = 0; bank < 4; ++bank)
      if (mask.rows >> row & mask.banks >> bank & 1) selected |= uint64_t(15) << (16 * row + 4 * bank);
  mask.isValid = selected == lanes;
  return mask;
}

// Whether bounding by these two constants, in either order, amounts to a clamp to 0..1 once the
// output modifier has been applied.
bool IsClampBoundPair(uint32_t a, uint32_t b, const SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsVectorAlu();
  float low, high;
  memcpy(&low, &a, 4), memcpy(&high, &b, 4);
  if (low > high) std::swap(low, high);
  // The bound that the output modifier turns into 1.0: where it halves, 2.0.
  const float one = alu->outputModifier == -1  ? 2.0f
                    : alu->outputModifier == 0 ? 1.0f
                    : alu->outputModifier == 1 ? 0.5f
                                               : 0.25f;
  // If the instruction clamps already, wider bounds change nothing and are accepted as well.
  // Without that, the bounds must match exactly.
  return alu->clamp ? low <= 0 && high >= one : low == 0 && high == one;
}

// ---- Compares

bool EvalCompare(const SCInst* compare, uint32_t condition, uint64_t a, uint64_t b) {
  // Scalar compares have the opcode's vector twin: what they compare is the same.
  uint32_t opcode = compare->opcode;
  switch (opcode) {
    case S_CMPSEL_I32_B32: case S_CMPSEL_I32_B64: case S_CMP_I32: opcode = V_CMP_I32; break;
    case S_CMPSEL_U32_B32: case S_CMPSEL_U32_B64: case S_CMP_U32: opcode = V_CMP_U32; break;
    case S_CMPSEL_U64_B32: case S_CMPSEL_U64_B64: opcode = V_CMP_U64; break;
  }
  SCOperation operation = {opcode, {a, b}};
  if (const SCInstVectorAlu* alu = compare->AsVectorAlu()) operation.modes = FloatModesOf(alu);
  const hw::Inst inst = SCTargetInfo::GetCompareInst(opcode, condition);
  const int32_t outcome = CompareValues(operation);
  // The outcome is tested as a bit against the relations for which the hardware compare holds. A
  // condition without such a compare, or values that can't be compared, give false.
  return inst != hw::none && outcome >= 0 && (kHwInsts[inst].form & outcome);
}

// For sources that change places, not for a negated result: a < b becomes b > a. Symmetric
// conditions such as equality come back as they are.
uint32_t SwapCompareCondition(uint32_t condition) {
  switch (condition) {
    case CondGreater: return CondLess;
    case CondGreaterEqual: return CondLessEqual;
    case CondLess: return CondGreater;
    case CondLessEqual: return CondGreaterEqual;
    case CondNotGreater: return CondNotLess;
    case CondNotGreaterEqual: return CondNotLessEqual;
    case CondNotLess: return CondNotGreater;
    case CondNotLessEqual: return CondNotGreaterEqual;
    default: return condition;
  }
}

// Negated conditions are true for NaNs, so "greater or unordered" is "not less or equal". -1: no
// counterpart is listed.
int32_t OrUnorderedCompareCondition(uint32_t condition) {
  switch (condition) {
    case CondGreater: return CondNotLessEqual;
    case CondGreaterEqual: return CondNotLess;
    case CondLess: return CondNotGreaterEqual;
    case CondLessEqual: return CondNotGreater;
    default: return -1;
  }
}

// The new compare takes its condition from the caller and its denormal mode from the old one, if
// that is a vector instruction. Whatever is neither a vector compare nor a branch must be a scalar
// compare, as the last cast isn't checked.
void CompareLike(SCInst* compare, const SCInst* old, uint32_t condition) {
  const SCInstVectorAlu* modes = old->AsVectorAlu();
  if (SCInstVectorOpc* vector = compare->As<SCInstVectorOpc>()) {
    vector->condition = condition;
    if (modes) vector->denormMode = modes->denormMode;
  } else if (SCInstInternalCF* branch = compare->AsInternalCF()) {
    branch->condition = condition;
    if (modes) branch->denormMode = modes->denormMode;
  } else {
    compare->As<SCInstScalarOpc>()->condition = condition;
  }
}

// ---- Denormal modes

int32_t DenormModeMeet(uint32_t a, uint32_t b) {
  if (a == b) return a;
  for (int32_t mode = 0; mode < 10; ++mode) {
    // The weakest mode that both allow: all that allow it are allowed by both.
    if (!DenormModeAllows(mode, a) || !DenormModeAllows(mode, b)) continue;
    bool isWeakest = true;
    for (uint32_t other = 0; other < 10 && isWeakest; ++other)
      isWeakest = !(DenormModeAllows(other, a) && DenormModeAllows(other, b)) || DenormModeAllows(other, mode);
    if (isWeakest) return mode;
  }
  // Reached if the modes have nothing in common, or if no single common mode covers all the
  // others.
  return -1;
}

// ---- Readers

bool AllUsesFitSize(const SCOperand* operand, uint32_t bytes) {
  // Readers count with what they really take: a 4-byte source with a limit of 2 needs 2 bytes. A
  // read that starts past byte 0 fails even if it would end within the size.
  for (const SCUse& use : operand->uses) {
    const uint32_t limit = use.inst->GetSrcSizeLimit(use.srcIndex);
    const SCSource& source = use.inst->src(use.srcIndex);
    if (source.subloc || std::min<uint32_t>(limit ? limit : source.size, source.size) > bytes) return false;
  }
  return true;
}

// Unlike AllUsesFitSize, this accepts an upper half: bytes 2 and 3 end at 4. Size limits of the
// readers aren't considered.
bool ReadersTakeLowWord(const SCInst* inst) {
  for (const SCUse& use : inst->GetDst()->uses)
    if (use.inst->src(use.srcIndex).subloc + use.inst->src(use.srcIndex).size > 4) return false;
  return true;
}

bool AllUsesHaveOpcode(const SCInst* inst, uint32_t opcode) {
  for (const SCUse& use : inst->GetDst()->uses)
    if (use.inst->opcode != opcode) return false;
  return true;
}

bool IsUpperHalfOfSameValue(const SCInst* a, uint32_t i, const SCInst* b, uint32_t j) {
  const SCSource &low = a->src(i), &high = b->src(j);
  // The lower half must start at a multiple of 4, so bytes 2 to 5 don't count as a pair. It may be
  // given as a 4-byte source if the instruction takes just 2 bytes of it.
  return low.opnd == high.opnd && high.subloc == low.subloc + 2 && low.subloc % 4 == 0 && high.size == 2 &&
         (low.size == 2 || a->GetSrcSizeLimit(i) == 2);
}

// True needs more than the absence of obstacles: another instruction with inner's opcode must
// share one of its sources and feed one with outer's opcode that shares a source with outer.
// Without such a twin the answer is false.
bool IsReassociationSafe(const SCInst* inner, const SCInst* outer) {
  constexpr uint32_t kMostReaders = 16;   // popular values aren't worth a walk through all that reads them
  const auto isPrecise = [](const SCInst* inst) { return inst->IsVectorAlu() && inst->AsVectorAlu()->precise; };
  // Regrouping changes rounding, which precise instructions rule out. An inner result with further
  // readers would have to stay anyway.
  if (isPrecise(inner) || isPrecise(outer) || inner->GetDst()->uses.size() > 1) return false;
  for (uint32_t i = 0; i < 2; ++i)
    if (inner->GetSrc(i)->IsScalarRegister()) return false;
  const auto same = [](const SCSource& a, const SCSource& b) {
    // Equal constants may be different operands, so they are compared by value.
    const bool sameConstant = a.opnd->IsImm() && b.opnd->IsImm() && a.opnd->imm == b.opnd->imm;
    return (a.opnd == b.opnd || sameConstant) && a.size == b.size && a.subloc == b.subloc;
  };
  for (uint32_t i = 0; i < 2; ++i) {
    const SCOperand* value = inner->GetSrc(i);
    if (value->IsConstant() || value->uses.size() > kMostReaders) continue;
    for (const SCUse& use : value->uses) {
      const SCInst* twin = use.inst;
      if (twin == inner || twin->opcode != inner->opcode || twin->flags & SCFlagReplacement) continue;
      if (twin->GetDst()->uses.size() > kMostReaders) continue;
      for (const SCUse& reader : twin->GetDst()->uses) {
        const SCInst* other = reader.inst;
        if (other->opcode != outer->opcode || other->flags & SCFlagReplacement) continue;
        for (uint32_t x = 0; x < 2; ++x)
          for (uint32_t y = 0; y < 2; ++y) {
            // The first source that both outer instructions share decides. A constant is accepted
            // at once; another value is refused if it has too many readers or if one of them has
            // inner's opcode. When inner and outer have the same opcode, outer itself is such a
            // reader.
            if (!same(other->src(x), outer->src(y))) continue;
            const SCOperand* common = other->GetSrc(x);
            if (common->IsConstant()) return true;
            if (common->uses.size() > kMostReaders) return false;
            for (const SCUse& third : common->uses)
              if (third.inst->opcode == inner->opcode) return false;
            return true;
          }
      }
    }
  }
  return false;
}

// ---- Memory

bool CanFoldBufferOffset(const SCInstMemBuf* access, int64_t addend) {
  const int64_t offset = access->immOffset + addend;
  // The sum is formed in 64 bits and must survive the cut to 32, so an offset that would wrap is
  // refused before the target is asked.
  if (offset != int32_t(offset) || !access->compiler()->targetInfo->IsLegalBufferOffset(offset)) return false;
  // With bounds checks for scratch switched on, accesses to private arrays keep their offsets
  // apart.
  return !PrivateArrayOf(access) || !access->compiler()->IsSwitchOn(Switch::BoundsCheckScratch);
}

// Walks back from the place to the load and gives up at whatever may change memory in between.
// Addresses aren't compared, so any store or atomic outside data share ends it, as do fences and
// barriers. Reaching the start or going 100 instructions without meeting the load gives false.
bool CanLoadAt(const SCInst* load, const SCInst* place) {
  constexpr uint32_t kFarthest = 100;
  const SCInst* inst = place->GetPrevInst();
  for (uint32_t steps = 0; inst && steps < kFarthest; ++steps, inst = inst->GetPrevInst()) {
    if (inst == load) return true;
    const bool writes = (inst->IsStore() || inst->IsAtomic()) && !inst->IsDataShare();
    if (writes || inst->opcode == FENCE || inst->opcode == S_BARRIER) return false;
  }
  return false;
}

void CopyAccessFields(const SCInst* from, SCInst* to) {
  for (uint32_t f = 0; f < kInstFieldCount; ++f) {
    const SCInstField& field = kInstFields[f];
    // The two may be of different classes: only fields that both have are copied, and the other
    // fields of the target keep their values.
    if (field.IsOf(from) && field.IsOf(to))
      memcpy(const_cast<void*>(field.In(to)), field.In(from), field.elementSize * field.count);
  }
  // The flag is added and never cleared, so one that the target has already stays.
  to->flags |= from->flags & SCFlagMaySkip;
}

const SCOperand* PrivateArrayOf(const SCInst* access) {
  const auto isState = [](const SCOperand* operand) { return operand && operand->kind == kind::ScratchGlobalState; };
  for (const SCSource& source : access->srcs())
    if (isState(source.opnd)) return source.opnd;
  // The state may also stand as the result, so that is tried after the sources. Null means that
  // the access names no private array.
  return isState(access->GetDst()) ? access->GetDst() : nullptr;
}

bool IsDsAddressFoldSafe(const PeepholeMatchContext& match, const SCInst* access, const SCOperand* address) {
  const Compiler* compiler = match.compiler;
  const auto isFree = [&](const SCInst* inst) {
    return compiler->targetInfo->AllowsDsOffsetFold(inst->opcode, inst->As<SCInstDataShare>()->gds);
  };
  if (isFree(access) || compiler->IsSwitchOn(Switch::FoldLdsOffsets) || !address || address->IsConstant()) return true;
  // Looks for another access that uses the same value as its address, is under the same
  // restriction and has an offset already. One such access is enough to allow the fold.
  for (const SCUse& use : address->uses) {
    if (!use.inst->IsDataShare() || use.srcIndex || isFree(use.inst)) continue;
    if (use.inst->HasTwoOffsets() || use.inst->As<SCInstDataShare>()->offset0) return true;
  }
  // Otherwise the address must be shown to fit in 31 bits, which means that it isn't negative as a
  // signed number. A value without a definition can't pass.
  return address->GetDefInst() && ProducesUnsignedBits(address->GetDefInst(), 31);
}

// ---- Sources of new instructions

void SetSrcHigherBytes(SCInst* inst, uint32_t i, uint32_t bytes) {
  // Copied, not referenced, because the setters below overwrite this very source.
  const SCSource source = inst->src(i);
  // Wide constants are shifted: 0x1122334455667788 with bytes 4 becomes 0x11223344. From 8 bytes
  // on nothing is left, and a shift by 64 would be undefined, hence the 0. Other sources become a
  // 4-byte read further up in the same operand.
  if (source.opnd->IsImm() && source.size > 4) inst->SetSrcImm(i, bytes < 8 ? source.opnd->imm >> 8 * bytes : 0);
  else inst->SetSrcFull(i, source.opnd, source.subloc + bytes, 4);
}

}  // namespace sc
