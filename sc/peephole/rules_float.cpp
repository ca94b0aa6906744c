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

// k of ±2^k, if an output modifier can say it.
bool FindPower(uint32_t value, int32_t* k) {
  *k = int32_t(value >> 23 & 0xFF) - 127;
  return !(value << 9) && *k >= -1 && *k <= 2;
}

}  // namespace

namespace check {

// ---- Sums of products. The fused instructions flush denormals; what a chip has to replace them by rounds otherwise.

bool FlushesDenormals(const Match& match) {
  const PeepholeInst& fused = match.pattern->target(0);
  const uint32_t opcode = kPeepholeOpcodes[fused.opcodes + (fused.opcodeCount > 1 ? match.alternative : 0)];
  return match.compiler->targetInfo->HasHardwareOpcode(opcode, false) &&
         (!match.denormMode || DenormModeAllows(DenormFlushAll, match.denormMode)) &&
         !(match.GetMatchedInst(match.pattern->sourceCount - 1)->flags & SCFlagExactRulesOnly);
}
// Of products and sums of halves, clients may prefer the one that rounds once. It keeps denormals.
bool RoundsOnce(const Match& match) {
  return match.compiler->IsSwitchOn(Switch::F16FmaForMad) &&
         match.compiler->targetInfo->HasHardwareOpcode(V_FMA_F16, false);
}
bool CanFactorOut(const Match& match) {
  const SCInst *product = match.GetMatchedInst(0), *sum = match.GetMatchedInst(1);
  const uint32_t i = match.GetMatchedSrcIndex(0, 0), j = match.GetMatchedSrcIndex(1, 0);
  const bool isFused = sum->opcode == V_FMA_F32 || sum->opcode == V_FMA_F16;
  return match.compiler->IsSwitchOn(Switch::Reassociate) && (isFused || FlushesDenormals(match)) &&
         product->GetSrcNeg(i) == sum->GetSrcNeg(j) && product->GetSrcAbs(i) == sum->GetSrcAbs(j);
}
// Of more than three products with one factor, the rules for four are tried first.
bool EndsSum(const SCInst* sum, const PeepholePlace& factor) {
  for (const SCUse& use : sum->GetDst()->uses) {
    const SCInst* next = use.inst;
    if (next->opcode != sum->opcode || use.srcIndex != 2) continue;
    const SCInstVectorAlu *a = sum->AsVectorAlu(), *b = next->AsVectorAlu();
    const bool sameFactor = next->GetSrc(0) == factor.opnd || next->GetSrc(1) == factor.opnd;
    if (sameFactor && a->roundMode == b->roundMode && DenormModeMeet(a->denormMode, b->denormMode) >= 0) return false;
  }
  return true;
}

// ---- Scaled and clamped results

// An instruction may give 2^k times its result, with k from -1 to 2. Here is k.
int32_t OutputShift(const SCInst* inst) { return inst->AsVectorAlu()->outputModifier; }

// Whether it can give 2^k times that, too. A scaled result can't be a denormal, and chips don't scale in IEEE mode.
bool CanScale(const SCInst* inst, int32_t k) {
  constexpr uint32_t kIeeeMode = 1 << 9;
  k += OutputShift(inst);
  return k >= -1 && k <= 2 && !(inst->compiler()->shaderInfo->floatMode & kIeeeMode) &&
         DenormModeMeet(inst->AsVectorAlu()->denormMode, DenormResultFlushed) >= 0;
}

bool PatternMulToOutputModifier(const Match& match) {
  int32_t k;
  const uint32_t factor = match.GetMatchedImm(0, 1);
  return !(factor >> 31) && FindPower(factor, &k) && CanScale(match.GetMatchedInst(0), k);
}
bool PatternMadEncConstPlusConstToAddWMod(const Match& match) {
  int32_t k;
  const uint32_t factor = match.GetMatchedImm(0, 1);
  return FindPower(factor, &k) && CanScale(match.GetMatchedInst(0), k) &&
         match.compiler->targetInfo->IsInlineConstant32(
             Compute(V_MUL_F32, match.GetMatchedImm(0, 2), FloatPowerOf2(-k)));
}

// What a move does to a value, the instruction that computes it does for nothing.
bool PushesModifiers(const Match& match) {
  const SCInstVectorAlu* move = match.GetMatchedInst(0)->AsVectorAlu();
  const SCInst* definition = move->GetSrcDefInst(0);
  const SCInstVectorAlu* alu = definition ? definition->AsVectorAlu() : nullptr;
  if (!alu || !(move->clamp || move->outputModifier) || alu->row().dstType != SCTypeFloat) return false;
  const SCSource& source = move->src(0);
  if (source.opnd->uses.size() > 1 || source.subloc || source.size < SCOpcodeTable::GetElementSize(alu->opcode) ||
      move->ModifiesSources())
    return false;
  if (alu->resultExtend || alu->dstWidth < 4 || SCOpcodeTable::GetElementSize(alu->opcode) != move->row().dstSize)
    return false;
  if (move->clamp && !alu->CanClampResult()) return false;
  if (!move->outputModifier) return true;
  const SCTargetInfo* target = match.compiler->targetInfo;
  return alu->CanScaleResult() && !alu->clamp && CanScale(alu, move->outputModifier) &&
         (target->IsSpecialFlagOpcode(alu->opcode) || target->HasHardwareOpcode(alu->opcode, false));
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

static bool IsHalf(const SCInst* inst) { return inst->GetSrcSizeLimit(0) == 2; }
bool HasNaN(const Match& match) {
  const SCInst* inst = match.GetMatchedInst(0);
  if (inst->row().srcType != SCTypeFloat) return false;
  const uint64_t magnitude = SignBit(inst) - 1, infinity = IsHalf(inst) ? 0x7C00 : 0x7F800000;
  return (match.GetMatchedImm(0, 1) & magnitude) > infinity || (match.GetMatchedImm(1, 1) & magnitude) > infinity;
}
// A median takes no literal words. One constant the scalar unit can load for it; with two, nothing is gained.
bool HasRange(const Match& match) {
  const uint64_t first = match.GetMatchedImm(0, 1), last = match.GetMatchedImm(1, 1);
  const SCTargetInfo* target = match.compiler->targetInfo;
  const SCInst* inst = match.GetMatchedInst(0);
  const auto isInline = [&](uint64_t value) {
    if (!IsHalf(inst)) return target->IsInlineConstant32(value);
    return inst->row().srcType == SCTypeFloat ? target->IsInlineConstant16(value)
                                              : target->IsInlineConstant32(int16_t(value));   // which is extended
  };
  return first != last && Compute(match.GetMatchedInst(1)->opcode, first, last) == first && !HasNaN(match) &&
         (isInline(first) || isInline(last));
}

// Two halves of one register
bool InterpolatesPair(const Match& match) {
  const SCInstVectorAlu *low = match.GetMatchedInst(0)->AsVectorAlu(), *high = match.GetMatchedInst(1)->AsVectorAlu();
  const SCInst* pair = match.GetMatchedInst(2);
  return low->roundMode == high->roundMode && low->highHalfMode == high->highHalfMode && !pair->AsVectorAlu()->srcNeg &&
         !pair->AsVectorAlu()->srcAbs;
}

}  // namespace check

namespace fix {

// ---- Sums of products

// The sum reads the product with modifiers of its own.
void TakeProductModifiers(const Match& match) {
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
void FlushLikeSum(const Match& match) {
  const bool hasMode = match.compiler->targetInfo->IsSpecialFlagOpcode(match.GetMatchedInst(0)->opcode);
  if (!hasMode) match.GetReplacementInst(0)->AsVectorAlu()->denormMode = DenormFlushAll;
}
// No rule takes them apart again.
void StayPrecise(const Match& match) {
  for (uint32_t t = 0; t < match.pattern->targetCount; ++t) match.GetReplacementInst(t)->AsVectorAlu()->precise = 1;
}

// ---- Functions

void ReadMagnitude(const Match& match) {
  match.GetReplacementInst(0)->SetSrcNeg(0, false);
  match.GetReplacementInst(0)->SetSrcAbs(0, true);
  match.GetReplacementInst(0)->FoldSrcModifiersIntoImmediate(0);
}

// ---- Scaled results

void Scale(SCInst* inst, int32_t k) {
  SCInstVectorAlu* alu = inst->AsVectorAlu();
  alu->outputModifier = k;
  if (!inst->compiler()->targetInfo->IsSpecialFlagOpcode(alu->opcode) || !k) return;
  alu->denormMode = std::max(DenormModeMeet(alu->denormMode, DenormResultFlushed), 0);
}
void PatternMulToOutputModifier(const Match& match) {
  int32_t k;
  FindPower(match.GetMatchedImm(0, 1), &k);
  Scale(match.GetReplacementInst(0), check::OutputShift(match.GetMatchedInst(0)) + k);
}
void PatternMadEncConstPlusConstToAddWMod(const Match& match) {
  const uint32_t factor = match.GetMatchedImm(0, 1);
  int32_t k;
  FindPower(factor, &k);
  SCInst* sum = match.GetReplacementInst(0);
  SetConstant(sum, 1, Compute(V_MUL_F32, match.GetMatchedImm(0, 2), FloatPowerOf2(-k)));
  if (factor >> 31) sum->SetSrcNeg(0, !sum->GetSrcNeg(0)), sum->FoldSrcModifiersIntoImmediate(0);
  Scale(sum, check::OutputShift(match.GetMatchedInst(0)) + k);
}

void PushModifiers(const Match& match) {
  const SCInstVectorAlu* old = match.GetMatchedInst(0)->AsVectorAlu();
  SCInstVectorAlu *alu = old->GetSrcDefInst(0)->AsVectorAlu(), *move = match.GetReplacementInst(0)->AsVectorAlu();
  alu->clamp |= old->clamp;
  alu->outputModifier += old->outputModifier;
  if (old->outputModifier) alu->denormMode = DenormModeMeet(alu->denormMode, DenormResultFlushed);
  move->clamp = move->outputModifier = 0;
}
void PatternPushDownExtend(const Match& match) {
  const SCInst* old = match.GetMatchedInst(0);
  const SCSource& source = old->src(0);
  old->GetSrcDefInst(0)->AsVectorAlu()->resultExtend = old->GetSrcExtend(0) == 2 ? -8 * source.size : 8 * source.size;
  match.GetReplacementInst(0)->SetSrcFull(0, source.opnd, 0, 4);
}
void InterpolatePair(const Match& match) {
  SCInstVectorInterp* pair = match.GetReplacementInst(0)->As<SCInstVectorInterp>();
  const auto part = [&](uint32_t i) { return match.GetMatchedInst(i)->As<SCInstVectorInterp>(); };
  pair->upperAttribute = part(0)->upperAttribute | part(1)->upperAttribute << 1;
  pair->roundMode = part(0)->roundMode, pair->highHalfMode = part(0)->highHalfMode;
}

}  // namespace fix

}  // namespace sc
