// Floating-point rules: products and sums that become one instruction, constants that meet, functions that undo each
// other.
//
// In which modes new instructions compute, the matcher has settled (FindSharedModes).
#include <math.h>

#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/eval/constant_evaluator.h"
#include "sc/peephole/operations.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

constexpr uint32_t kFlushAll = 1, kHalf = 0x3F000000, kOne = 0x3F800000;

uint32_t BytesOf(uint32_t opcode) { return SCOpcodeTable::GetSrcElementSize(opcode); }
uint64_t SignOf(uint32_t opcode) { return uint64_t(1) << (8 * BytesOf(opcode) - 1); }

// What the operation makes of two constants.
uint64_t Compute(uint32_t opcode, uint64_t a, uint64_t b) {
  SCValue result;
  EvaluateVector({opcode, {a, b}}, &result);
  return result.bits;
}

void SetConstant(const Match& match, uint32_t t, uint32_t j, uint64_t value) {
  SCInst* inst = match.GetReplacementInst(t);
  inst->SetSrcImmSized(j, value, std::max(BytesOf(inst->opcode), 4u));
}

// Of products and sums of halves, clients may prefer the one that rounds once. It keeps denormals.
bool RoundsOnce(const Match& match) {
  return match.compiler->IsSwitchOn(Switch::F16FmaForMad) &&
         match.compiler->targetInfo->HasHardwareOpcode(V_FMA_F16, false);
}

// 2^k as a float for -1 to 2; else 0.
uint32_t PowerOf2(int32_t k) { return k >= -1 && k <= 2 ? kHalf + ((k + 1) << 23) : 0; }
// k of ±2^k, if an output modifier can say it.
bool FindPower(uint32_t value, int32_t* k) {
  *k = int32_t((value & INT32_MAX) - kHalf) / (1 << 23) - 1;
  return PowerOf2(*k) == (value & INT32_MAX);
}
int32_t Modifier(const SCInst* inst) { return inst->AsVectorAlu()->outputModifier; }
bool IsModifier(int32_t k) { return k >= -1 && k <= 2; }

// A scaled result can't be a denormal, and chips don't scale in IEEE mode.
bool IsScalable(const Match& match, const SCInstVectorAlu* inst) {
  constexpr uint32_t kIeeeMode = 1 << 9;
  constexpr uint32_t kFlushResults = 6;
  return !(match.compiler->shaderInfo->floatMode & kIeeeMode) &&
         DenormModeMeet(inst->denormMode, kFlushResults) >= 0;
}
bool MayScale(const Match& match, uint32_t k) { return IsScalable(match, match.GetMatchedInst(k)->AsVectorAlu()); }

}  // namespace

namespace check {

// ---- Sums of products. The fused instructions flush denormals; what a chip has to replace them by rounds otherwise.

static bool FlushesDenormals(const Match& match) {
  const PeepholeInst& fused = match.pattern->target(0);
  const uint32_t opcode = kPeepholeOpcodes[fused.opcodes + (fused.opcodeCount > 1 ? match.alternative : 0)];
  return match.compiler->targetInfo->HasHardwareOpcode(opcode, false) &&
         (!match.denormMode || DenormModeAllows(kFlushAll, match.denormMode)) &&
         !(match.GetMatchedInst(match.pattern->sourceCount - 1)->flags & SCFlagExactRulesOnly);
}
// A NaN among the factors doesn't change its sign with the other one.
static bool KeepsSignOfNan(const Match& match) {
  const SCInst* sum = match.GetMatchedInst(1);
  const uint32_t i = match.GetMatchedSrcIndex(1, 0);
  return !((sum->GetSrcNeg(i) || sum->GetSrcAbs(i)) && match.compiler->shaderInfo->AllowsEveryInst());
}
bool PatternMulAddToMadF(const Match& match) { return KeepsSignOfNan(match) && FlushesDenormals(match); }
bool PatternMulAddToMadF16(const Match& match) {
  const bool isFree = RoundsOnce(match) && !(match.GetMatchedInst(1)->flags & SCFlagExactRulesOnly);
  return KeepsSignOfNan(match) && (isFree || FlushesDenormals(match));
}
bool PatternMulFMAToAddMul(const Match& match) {
  const SCInst *product = match.GetMatchedInst(0), *sum = match.GetMatchedInst(1);
  const uint32_t i = match.GetMatchedSrcIndex(0, 0), j = match.GetMatchedSrcIndex(1, 0);
  const bool isFused = sum->opcode == V_FMA_F32 || sum->opcode == V_FMA_F16;
  return match.compiler->IsSwitchOn(Switch::Reassociate) && (isFused || FlushesDenormals(match)) &&
         product->GetSrcNeg(i) == sum->GetSrcNeg(j) && product->GetSrcAbs(i) == sum->GetSrcAbs(j);
}
bool AddsZero(const Match& match) {
  const SCInst* sum = match.GetMatchedInst(0);
  return !(sum->GetSrc(2)->imm & (SignOf(sum->opcode) - 1));
}
static bool HasTwoVectors(const SCOperand* a, const SCOperand* b, const SCOperand* c) {
  return a->IsVectorRegister() + b->IsVectorRegister() + c->IsVectorRegister() >= 2;
}
bool PatternMulMadSubToMadMad(const Match& match) {
  return HasTwoVectors(match.GetMatchedSrc(0, 0).opnd, match.GetMatchedSrc(1, 0).opnd, match.GetMatchedSrc(2, 1).opnd);
}
bool PatternMulMulMadToMadMul(const Match& match) {
  return HasTwoVectors(match.GetMatchedSrc(0, 0).opnd, match.GetMatchedSrc(1, 1).opnd, match.GetMatchedSrc(2, 0).opnd);
}
bool IsReassociationSafe(const Match& match) {
  return sc::IsReassociationSafe(match.GetMatchedInst(0), match.GetMatchedInst(1));
}
bool PatternExpMulF16ToLdexp(const Match& match) { return match.compiler->IsSwitchOn(Switch::Reassociate); }

// ---- Two halves at once

// Results are packed as they are.
bool PacksPlainly(const Match& match) {
  const SCInst* pack = match.GetMatchedInst(2);
  return !pack->GetSrcNeg(0) && !pack->GetSrcNeg(1) && !pack->GetSrcAbs(0) && !pack->GetSrcAbs(1);
}

bool PatternMulF16MadmkF16ToPackMulF16AddF16(const Match& match) {
  const SCInst* sum = match.GetMatchedInst(1);
  return !sum->GetSrcNeg(2) && !sum->GetSrcAbs(2);
}

// ---- Functions

bool IsSquare(const Match& match) {
  const SCInst* product = match.GetMatchedInst(0);
  return product->GetSrcNeg(0) == product->GetSrcNeg(1) && product->GetSrcAbs(0) == product->GetSrcAbs(1);
}
bool PatternFloorCeilRndFloorToMov(const Match& match) { return IsIntegralFloat(match.GetMatchedInst(0), 0); }

// The logarithm of a negative number is none.
bool IsPower(const Match& match) {
  return match.GetMatchedInst(0)->GetSrcAbs(0) || !match.compiler->shaderInfo->AllowsEveryInst();
}

// ---- Scaled and clamped results

bool PatternMulToOutputModifier(const Match& match) {
  int32_t k;
  const uint32_t factor = match.GetMatchedImm(0, 1);
  return MayScale(match, 0) && !(factor >> 31) && FindPower(factor, &k) &&
         IsModifier(Modifier(match.GetMatchedInst(0)) + k);
}
bool PatternAddToOutputModifier(const Match& match) {
  return MayScale(match, 0) && IsModifier(Modifier(match.GetMatchedInst(0)) + 1);
}
bool PatternAddOfShiftedMovsToAdd(const Match& match) {
  const int32_t shift = Modifier(match.GetMatchedInst(0));
  return shift == Modifier(match.GetMatchedInst(1)) && IsModifier(Modifier(match.GetMatchedInst(2)) + shift) &&
         MayScale(match, 2);
}
bool PatternMovResultShiftAddToAdd(const Match& match) {
  const int32_t shift = Modifier(match.GetMatchedInst(0));
  return shift && IsModifier(shift + Modifier(match.GetMatchedInst(1))) && MayScale(match, 1);
}
bool PatternMadEncConstPlusConstToAddWMod(const Match& match) {
  int32_t k;
  const uint32_t factor = match.GetMatchedImm(0, 1);
  return MayScale(match, 0) && FindPower(factor, &k) && IsModifier(Modifier(match.GetMatchedInst(0)) + k) &&
         match.compiler->targetInfo->IsInlineConstant32(
             Compute(V_MUL_F32, match.GetMatchedImm(0, 2), kOne - (k << 23)));
}
static bool Clamps(const Match& match, uint32_t i, uint32_t j) {
  const SCInst* median = match.GetMatchedInst(0);
  return IsClampBoundPair(median->GetSrc(i)->immLow, median->GetSrc(j)->immLow, median);
}
bool PatternMed3ToClamp32yab(const Match& match) { return Clamps(match, 1, 2); }
bool PatternMed3ToClamp32ayb(const Match& match) { return Clamps(match, 0, 2); }
bool PatternMed3ToClamp32aby(const Match& match) { return Clamps(match, 0, 1); }
bool PatternMed3ToClamp32abyIeee(const Match& match) {
  const SCInstVectorAlu* median = match.GetMatchedInst(0)->AsVectorAlu();
  return (median->clamp || median->outputModifier) && Clamps(match, 0, 1);
}

// What a move does to a value, the instruction that computes it does for nothing.
bool PushesModifiers(const Match& match) {
  const SCInstVectorAlu* move = match.GetMatchedInst(0)->AsVectorAlu();
  const SCInst* definition = move->GetSrcDefInst(0);
  const SCInstVectorAlu* alu = definition ? definition->AsVectorAlu() : nullptr;
  if (!alu || !(move->clamp || move->outputModifier) || alu->row().dstType != SCTypeFloat || alu->precise) return false;
  const SCSource& source = move->src(0);
  if (source.opnd->uses.size() > 1 || source.subloc || source.size < SCOpcodeTable::GetElementSize(alu->opcode) ||
      move->ModifiesSources())
    return false;
  if (alu->resultExtend || alu->dstWidth < 4 || SCOpcodeTable::GetElementSize(alu->opcode) != move->row().dstSize)
    return false;
  if (move->clamp && !alu->CanClampResult()) return false;
  if (!move->outputModifier) return true;
  return alu->CanScaleResult() && !alu->clamp && IsModifier(alu->outputModifier + move->outputModifier) &&
         match.compiler->targetInfo->IsSpecialFlagOpcode(alu->opcode) && IsScalable(match, alu);
}
bool PatternPushDownExtend(const Match& match) {
  const SCInst* move = match.GetMatchedInst(0);
  const SCSource& source = move->src(0);
  const SCInst* definition = move->GetSrcDefInst(0);
  const SCInstVectorAlu* alu = definition ? definition->AsVectorAlu() : nullptr;
  if (!alu || source.size > 2 || source.subloc || source.opnd->uses.size() > 1 || !move->GetSrcExtend(0)) return false;
  // What the chip lacks becomes other operations later, which would not extend their results.
  if (!match.compiler->targetInfo->HasHardwareOpcode(alu->opcode, false)) return false;
  const int32_t bits = move->GetSrcExtend(0) == 2 ? -8 * source.size : 8 * source.size;
  return !alu->clamp && !alu->outputModifier && alu->CanExtendResult() &&
         (!alu->resultExtend || alu->resultExtend == bits);
}

// ---- Minimum and maximum with constants b and c: either both count, or what comes out is always c.

static uint64_t BoundOf(const Match& match) {
  return Compute(match.GetMatchedInst(1)->opcode, match.GetMatchedImm(0, 1), match.GetMatchedImm(1, 1));
}
static bool HasNaN(const Match& match) {
  const SCInst* inst = match.GetMatchedInst(0);
  if (inst->row().srcType != SCTypeFloat) return false;
  const uint64_t magnitude = SignOf(inst->opcode) - 1, infinity = BytesOf(inst->opcode) == 2 ? 0x7C00 : 0x7F800000;
  return (match.GetMatchedImm(0, 1) & magnitude) > infinity || (match.GetMatchedImm(1, 1) & magnitude) > infinity;
}
// A median takes no literal words.
bool HasRange(const Match& match) {
  const uint64_t first = match.GetMatchedImm(0, 1), last = match.GetMatchedImm(1, 1);
  const SCTargetInfo* target = match.compiler->targetInfo;
  const auto isInline = [&](uint64_t value) {
    return BytesOf(match.GetMatchedInst(0)->opcode) == 2 ? target->IsInlineConstant16(value)
                                                         : target->IsInlineConstant32(value);
  };
  return first != last && BoundOf(match) == first && !HasNaN(match) && isInline(first) && isInline(last);
}
bool HasOneValue(const Match& match) { return BoundOf(match) == match.GetMatchedImm(1, 1) && !HasNaN(match); }

// Two halves of one register
bool InterpolatesPair(const Match& match) {
  const SCInstVectorAlu *low = match.GetMatchedInst(0)->AsVectorAlu(), *high = match.GetMatchedInst(1)->AsVectorAlu();
  const SCInst* pair = match.GetMatchedInst(2);
  return low->roundMode == high->roundMode && low->highHalfMode == high->highHalfMode && !pair->AsVectorAlu()->srcNeg &&
         !pair->AsVectorAlu()->srcAbs;
}

// ---- When rules that may change zeros, NaNs or denormals don't: by what the operands can be

static uint32_t Kinds(const Match& match, uint32_t k, uint32_t j) {
  return FloatKinds(match.GetMatchedInst(k), match.GetMatchedSrcIndex(k, j));
}
// Denormals, unless the instruction keeps them.
static uint32_t Flushed(const Match& match, uint32_t k) {
  constexpr uint32_t kKeepAll = 4;
  const SCInst* inst = match.GetMatchedInst(k);
  const bool hasMode = match.compiler->targetInfo->IsSpecialFlagOpcode(inst->opcode);
  return hasMode && DenormModeAllows(kKeepAll, inst->AsVectorAlu()->denormMode) ? 0 : FloatDenormal;
}

bool HasSign(const Match& match) { return !(Kinds(match, 0, 0) & FloatNaN); }
bool IsMagnitude(const Match& match) { return !(Kinds(match, 0, 0) & (FloatNaN | Flushed(match, 0))); }
bool IsClamped(const Match& match) { return !(Kinds(match, 0, 2) & (FloatNaN | FloatNegativeZero | FloatDenormal)); }
// 0 - (-a) is 0 for -0, too.
bool IsDifference(const Match& match) { return !(Kinds(match, 0, 1) & (FloatNaN | FloatZero | Flushed(match, 0))); }
// Products with 0, 1 or -1 that a select chooses.
bool IsFactor(const Match& match) {
  const uint32_t last = match.pattern->sourceCount - 1;
  return !(Kinds(match, 1, 1) & ~FloatZero & ((FloatAny & ~FloatDenormal) | Flushed(match, last)));
}
bool IsSignedFactor(const Match& match) { return !(Kinds(match, 1, 1) & (FloatNaN | Flushed(match, 1))); }
// Halves that are widened and come back: some NaNs become others.
bool KeepsHalves(const Match& match) {
  for (uint32_t k = 0; k < match.pattern->sourceCount; ++k)
    if (match.GetMatchedInst(k)->opcode == V_CVT_F32_F16 && Kinds(match, k, 0) & FloatSignaling) return false;
  return true;
}

}  // namespace check

namespace fix {

// ---- Sums of products

// The sum reads the product with modifiers of its own.
void TakesProductModifiers(const Match& match) {
  const SCInst* sum = match.GetMatchedInst(1);
  SCInst* fused = match.GetReplacementInst(0);
  const uint32_t i = match.GetMatchedSrcIndex(1, 0);
  const bool isNegative = sum->GetSrcNeg(i);
  if (sum->GetSrcAbs(i)) {
    for (uint32_t j = 0; j < 2; ++j) fused->SetSrcAbs(j, true), fused->SetSrcNeg(j, isNegative && !j);
  } else {
    fused->SetSrcNeg(0, fused->GetSrcNeg(0) != isNegative);
  }
  fused->FoldSrcModifiersIntoImmediate(0), fused->FoldSrcModifiersIntoImmediate(1);
}
void PatternMulAddToMadF16(const Match& match) {
  TakesProductModifiers(match);
  if (RoundsOnce(match)) match.GetReplacementInst(0)->SetOpcode(V_FMA_F16);
}
void AddsZero(const Match& match) {
  const bool hasMode = match.compiler->targetInfo->IsSpecialFlagOpcode(match.GetMatchedInst(0)->opcode);
  if (!hasMode) match.GetReplacementInst(0)->AsVectorAlu()->denormMode = kFlushAll;
}
// No rule takes them apart again.
void StaysPrecise(const Match& match) {
  for (uint32_t t = 0; t < match.pattern->targetCount; ++t) match.GetReplacementInst(t)->AsVectorAlu()->precise = 1;
}

// Which denormals a conversion keeps.
void ConvertsAlike(const Match& match) {
  match.GetReplacementInst(0)->CopyModifiers(match.GetMatchedInst(0)->AsVectorAlu());
}

// ---- Constants

void NegatesConstant(const Match& match) {
  const bool isFirst = kPeepholeOperands[match.pattern->target(0).operands].what == PeepholeOperand::Immediate;
  SetConstant(match, 0, !isFirst, match.GetMatchedImm(0, 1) ^ SignOf(match.GetMatchedInst(0)->opcode));
}
// (a op b) op c, and a * b + c + d
void JoinsConstants(const Match& match) {
  const SCInst *first = match.GetMatchedInst(0), *last = match.GetMatchedInst(1);
  const uint32_t place = match.pattern->source(0).operandCount - 1;
  const uint64_t constant = place == 2 ? first->GetSrc(2)->imm : match.GetMatchedImm(0, 1);
  SetConstant(match, 0, place, Compute(last->opcode, constant, match.GetMatchedImm(1, 1)));
}
void PatternMulMulTrigToMulTrigF(const Match& match) { JoinsConstants(match); }
void PatternMulAddToMul(const Match& match) {
  SetConstant(match, 0, 1, Compute(V_ADD_F32, match.GetMatchedImm(0, 1), kOne));
}
void PatternMulMulMadToMulMul(const Match& match) {
  SetConstant(match, 1, 1, Compute(V_ADD_F32, match.GetMatchedImm(1, 1), kOne));
}
void PatternMadMulExpToMulMadExp(const Match& match) {
  SetConstant(match, 1, 1, Compute(V_MUL_F32, match.GetMatchedImm(0, 1), match.GetMatchedImm(1, 1)));
}

// ---- Functions

void IsSquare(const Match& match) {
  match.GetReplacementInst(0)->SetSrcNeg(0, false);
  match.GetReplacementInst(0)->SetSrcAbs(0, true);
  match.GetReplacementInst(0)->FoldSrcModifiersIntoImmediate(0);
}
// Odd powers have the sign of the number, whose magnitude the logarithm may have read.
void IsPower(const Match& match) {
  const SCInst* last = match.GetReplacementInst(match.pattern->targetCount - 1);
  const_cast<SCInst*>(last)->SetSrcAbs(match.pattern->targetCount - 1, match.GetMatchedInst(0)->GetSrcAbs(0));
}

// ---- Scaled results

static void SetModifier(const Match& match, int32_t k) {
  constexpr uint32_t kFlushResults = 6;
  SCInstVectorAlu* alu = match.GetReplacementInst(0)->AsVectorAlu();
  alu->outputModifier = k;
  if (!match.compiler->targetInfo->IsSpecialFlagOpcode(alu->opcode) || !k) return;
  alu->denormMode = std::max(DenormModeMeet(alu->denormMode, kFlushResults), 0);
}
void PatternMulToOutputModifier(const Match& match) {
  int32_t k;
  FindPower(match.GetMatchedImm(0, 1), &k);
  SetModifier(match, Modifier(match.GetMatchedInst(0)) + k);
}
void PatternAddToOutputModifier(const Match& match) { SetModifier(match, Modifier(match.GetMatchedInst(0)) + 1); }
void PatternAddOfShiftedMovsToAdd(const Match& match) {
  SetModifier(match, Modifier(match.GetMatchedInst(2)) + Modifier(match.GetMatchedInst(0)));
}
void PatternResultShiftAddToMad(const Match& match) {
  SetConstant(match, 0, 1, PowerOf2(Modifier(match.GetMatchedInst(0))));
}
void PatternMovResultShiftAddToAdd(const Match& match) {
  const int32_t shift = Modifier(match.GetMatchedInst(0));
  SetConstant(match, 0, 1, Compute(V_MUL_F32, match.GetMatchedImm(1, 1), kOne - (shift << 23)));
  SetModifier(match, Modifier(match.GetMatchedInst(1)) + shift);
}
void PatternMadEncConstPlusConstToAddWMod(const Match& match) {
  const uint32_t factor = match.GetMatchedImm(0, 1);
  int32_t k;
  FindPower(factor, &k);
  SCInst* sum = match.GetReplacementInst(0);
  SetConstant(match, 0, 1, Compute(V_MUL_F32, match.GetMatchedImm(0, 2), kOne - (k << 23)));
  if (factor >> 31) sum->SetSrcNeg(0, !sum->GetSrcNeg(0)), sum->FoldSrcModifiersIntoImmediate(0);
  SetModifier(match, Modifier(match.GetMatchedInst(0)) + k);
}

void PushesModifiers(const Match& match) {
  constexpr uint32_t kFlushResults = 6;
  const SCInstVectorAlu* old = match.GetMatchedInst(0)->AsVectorAlu();
  SCInstVectorAlu *alu = old->GetSrcDefInst(0)->AsVectorAlu(), *move = match.GetReplacementInst(0)->AsVectorAlu();
  alu->clamp |= old->clamp;
  alu->outputModifier += old->outputModifier;
  if (old->outputModifier) alu->denormMode = DenormModeMeet(alu->denormMode, kFlushResults);
  move->clamp = move->outputModifier = 0;
}
void PatternPushDownExtend(const Match& match) {
  const SCInst* old = match.GetMatchedInst(0);
  const SCSource& source = old->src(0);
  old->GetSrcDefInst(0)->AsVectorAlu()->resultExtend = old->GetSrcExtend(0) == 2 ? -8 * source.size : 8 * source.size;
  match.GetReplacementInst(0)->SetSrcFull(0, source.opnd, 0, 4);
}
// Four times the product; a half has its own 4.
void PatternMulMadMadMadtoMulMul(const Match& match) {
  constexpr uint32_t kFour = 0x4400;
  if (match.GetReplacementInst(1)->opcode == V_MUL_F16) SetConstant(match, 1, 1, kFour);
}
void InterpolatesPair(const Match& match) {
  SCInstVectorInterp* pair = match.GetReplacementInst(0)->As<SCInstVectorInterp>();
  const auto part = [&](uint32_t i) { return match.GetMatchedInst(i)->As<SCInstVectorInterp>(); };
  pair->upperAttribute = part(0)->upperAttribute | part(1)->upperAttribute << 1;
  pair->roundMode = part(0)->roundMode, pair->highHalfMode = part(0)->highHalfMode;
}

}  // namespace fix

}  // namespace sc
