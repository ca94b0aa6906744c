// Rules of halves that are widened to floats and become halves again.
#include "sc/core/switch_list.h"
#include "sc/peephole/operations.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

const SCInst* Root(const Match& match) { return match.GetMatchedInst(match.pattern->sourceCount - 1); }

}  // namespace

namespace check {

// What computes with halves and flushes them gives no denormals that could be lost.
static bool MayBeDenormal(const SCInst* widening) {
  const SCInst* half = widening->GetSrcDefInst(0);
  return !half || !half->IsVectorAlu() || SCOpcodeTable::GetElementSize(half->opcode) != 2 ||
         !half->compiler()->targetInfo->IsSpecialFlagOpcode(half->opcode) ||
         !DenormModeAllows(half->AsVectorAlu()->denormMode, DenormResultFlushed);
}
// On the way nothing is lost: widening may keep denormals, and so may what makes halves again.
bool ComesBack(const Match& match) {
  const SCTargetInfo* target = match.compiler->targetInfo;
  bool selects = false;   // whole registers: signs of halves are no signs there
  bool mayLose = false;
  for (uint32_t k = 0; k < match.pattern->sourceCount; ++k) {
    const SCInst* inst = match.GetMatchedInst(k);
    selects |= inst->opcode == V_CNDMASK_B32;
    mayLose |= inst->opcode == V_CVT_F32_F16 && MayBeDenormal(inst);
  }
  for (uint32_t k = 0; k < match.pattern->sourceCount; ++k) {
    const SCInst* inst = match.GetMatchedInst(k);
    const bool widens = inst->opcode == V_CVT_F32_F16;
    if (widens && selects && (inst->GetSrcNeg(0) || inst->GetSrcAbs(0))) return false;
    if (!mayLose || (!widens && inst != Root(match)) || inst->IsCompare() || !target->IsSpecialFlagOpcode(inst->opcode))
      continue;
    const uint32_t mode = inst->AsVectorAlu()->denormMode;
    if (DenormModeMeet(widens ? DenormSourcesKept : DenormResultKept, mode) < 0) return false;
  }
  return true;
}
// … from both halves of one register.
bool BothComeBack(const Match& match) {
  const SCInst* pack = Root(match);
  return ComesBack(match) && !pack->GetSrcAbs(0) && !pack->GetSrcAbs(1) &&
         IsUpperHalfOfSameValue(match.GetMatchedInst(0), 0, match.GetMatchedInst(1), 0);
}
bool PatternCvtpkrtzf16f32Cvtf32f16Cvtf32f16ToPerm(const Match& match) {
  for (uint32_t k = 0; k < 2; ++k)
    if (match.GetMatchedInst(k)->GetSrcNeg(0) || match.GetMatchedInst(k)->GetSrcAbs(0)) return false;
  return !match.compiler->targetInfo->IsOpcodeAvailable(V_PACK_B32_F16) && ComesBack(match);
}
// Two operations on halves of the same words.
bool WorksOnBothHalves(const Match& match) {
  const SCInst *low = match.GetMatchedInst(0), *high = match.GetMatchedInst(1);
  const bool flushes = Root(match)->opcode == V_PACK_B32_F16 &&
                       !DenormModeAllows(DenormKeepAll, Root(match)->AsVectorAlu()->denormMode);
  return !flushes && IsUpperHalfOfSameValue(low, 0, high, 0) && IsUpperHalfOfSameValue(low, 1, high, 1);
}

// ---- Products and sums that widen halves by themselves. They flush denormals, of halves, too.

static bool AllowsMode(const Match& match, uint32_t k, uint32_t mode) {
  const SCInst* inst = match.GetMatchedInst(k);
  return match.compiler->IsSwitchOn(Switch::UnsafeMadMix) ||
         !match.compiler->targetInfo->IsSpecialFlagOpcode(inst->opcode) ||
         DenormModeMeet(mode, inst->AsVectorAlu()->denormMode) >= 0;
}
bool MixesHalf(const Match& match) {
  return !match.GetMatchedSrc(0, 0).opnd->IsImm() && AllowsMode(match, 0, DenormSourcesFlushed) &&
         AllowsMode(match, 1, DenormFlushAll);
}
bool MixesHalves(const Match& match) {
  const SCInst* halves = match.GetMatchedInst(0);
  for (uint32_t i = 0; i < halves->GetNumSrcOperands(); ++i)
    if (halves->GetSrc(i)->IsImm() && (halves->opcode != V_MAD_F16 || halves->GetSrcNeg(i) || halves->GetSrcAbs(i)))
      return false;
  return AllowsMode(match, 0, DenormSourcesFlushed);
}
// What looks for the face of a cube doesn't need all bits.
bool MixesForCube(const Match& match) {
  for (const SCUse& use : match.GetMatchedInst(1)->GetDst()->uses)
    if (use.inst->opcode < V_CUBEID_F32 || use.inst->opcode > V_CUBETC_F32) return false;
  return MixesHalves(match);
}
bool MixesTwoResults(const Match& match) {
  return AllowsMode(match, 0, DenormFlushAll) && AllowsMode(match, 1, DenormFlushAll) &&
         AllowsMode(match, 2, DenormResultFlushed);
}

// Halves that come together from the same words on both ways.
bool PatternCombinePhiNodesFeedingPack(const Match& match) {
  const SCInst *low = match.GetMatchedInst(4), *high = match.GetMatchedInst(5);
  if (low->block != high->block || low->GetSrcCount() != 2 || high->GetSrcCount() != 2) return false;
  for (uint32_t k = 0; k < 4; k += 2) {
    const SCInst *first = match.GetMatchedInst(k), *second = match.GetMatchedInst(k + 1);
    if (first->src(0).size != 2 || !IsUpperHalfOfSameValue(first, 0, second, 0)) return false;
  }
  return true;
}

// A sum of packed products, in the same mode.
bool SumsPackedProducts(const Match& match) {
  const SCInstVectorAlu *products = match.GetMatchedInst(0)->AsVectorAlu(), *sums = Root(match)->AsVectorAlu();
  for (uint32_t r = 0; r < 4; ++r)
    if (sums->GetSrc(r) == products->GetDst() && sums->GetSrcAbs(r)) return false;
  return products->highHalfMode == sums->highHalfMode &&
         match.compiler->targetInfo->HasHardwareOpcode(V_PK_FMA_F16, false);
}

}  // namespace check

namespace fix {

// Where a half was enough, an instruction on words reads zeros above it.
void ReadHalves(const Match& match) {
  for (uint32_t t = 0; t < match.pattern->targetCount; ++t) {
    SCInst* inst = match.GetReplacementInst(t);
    for (uint32_t j = 0; j < inst->GetNumSrcOperands(); ++j)
      if (inst->GetSrc(j)->IsImm() || inst->src(j).size >= 4 || inst->GetSrcSizeLimit(j) != 4) continue;
      else if (inst->opcode == V_CNDMASK_B32 && inst->src(j).subloc % 4 == 0) inst->SetSrcSize(j, 4);
      else inst->SetSrcExtend(j, 1);
  }
}
void WorkOnBothHalves(const Match& match) {
  SCInst* whole = match.GetReplacementInst(0);
  for (uint32_t j = 0; j < 2; ++j) whole->SetSrcFull(j, whole->GetSrc(j), whole->src(j).subloc, 4);
}
void PatternCvtf32UbyteCvtf16f32ToCvtf16SDWA(const Match& match) {
  const SCSource& value = match.GetMatchedSrc(0, 0);
  const uint32_t byte = match.GetMatchedInst(0)->opcode - V_CVT_F32_UBYTE0;
  match.GetReplacementInst(0)->SetSrcFull(0, value.opnd, value.subloc + byte, 1, 1);
}
// All of the register, with the signs that packing would have changed.
void ReadBothHalves(const Match& match) {
  SCInst* inst = match.GetReplacementInst(0);
  const SCSource half = inst->src(0);
  inst->SetSrcFull(0, half.opnd, half.subloc & ~3, 4);
  if (inst->opcode == V_XOR_B32)
    inst->SetSrcImm(1, Root(match)->GetSrcNeg(0) << 15 | uint32_t(Root(match)->GetSrcNeg(1)) << 31);
}

// The packing instruction changes signs behind those that widen.
void PatternCvtpkrtzNegf16f32Cvtf32f16Cvtf32f16ToPack(const Match& match) {
  SCInst* pack = match.GetReplacementInst(0);
  for (uint32_t j = 0; j < 2; ++j) {
    const bool isNegative = Root(match)->GetSrcNeg(j), isMagnitude = Root(match)->GetSrcAbs(j);
    pack->SetSrcNeg(j, isMagnitude ? isNegative : pack->GetSrcNeg(j) != isNegative);
    if (isMagnitude) pack->SetSrcAbs(j, true);
    pack->FoldSrcModifiersIntoImmediate(j);
  }
}

// Sources that come from s0 are halves. What s1 does to the widened value it does to the half.
void MixHalf(const Match& match) {
  SCInst* mixed = match.GetReplacementInst(0);
  const PeepholeInst &rule = match.pattern->target(0), &last = match.pattern->source(1);
  for (uint32_t j = 0; j < rule.operandCount; ++j) {
    const PeepholeOperand& operand = kPeepholeOperands[rule.operands + j];
    if (operand.what != PeepholeOperand::Matched || operand.index) continue;
    if (mixed->GetSrc(j)->IsImm()) {
      const uint32_t half = mixed->GetSrc(j)->immLow, sign = 0x8000, exponent = 0x7C00;
      mixed->SetSrcImm(j, Compute(V_CVT_F32_F16, half & exponent ? half : half & sign, 0));
      continue;
    }
    mixed->SetSrcFull(j, mixed->GetSrc(j), mixed->src(j).subloc, 2);
    for (uint32_t r = 0; r < last.operandCount; ++r) {
      if (kPeepholeOperands[last.operands + r].what != PeepholeOperand::SourceResult) continue;
      const uint32_t i = match.GetMatchedSrcIndex(1, r);
      const bool isNegative = Root(match)->GetSrcNeg(i), isMagnitude = Root(match)->GetSrcAbs(i);
      mixed->SetSrcNeg(j, isMagnitude ? isNegative : mixed->GetSrcNeg(j) != isNegative);
      if (isMagnitude) mixed->SetSrcAbs(j, true);
    }
  }
}

void PatternCombinePhiNodesFeedingPack(const Match& match) {
  SCInst *phi = match.GetReplacementInst(0), *pack = match.GetReplacementInst(1);
  for (uint32_t i = 0; i < 2; ++i) {
    phi->SetSrcFull(i, phi->GetSrc(i), phi->src(i).subloc, 4);
    pack->SetSrcFull(i, phi->GetDst(), 2 * i, 2);
    pack->SetSrcNeg(i, Root(match)->GetSrcNeg(i)), pack->SetSrcAbs(i, Root(match)->GetSrcAbs(i));
  }
  phi->MoveAfter(match.GetMatchedInst(5));
  phi->block = match.GetMatchedInst(5)->block;
}

// The second select writes behind the first, into the same register.
void PatternCndmask01PkCvtPkMulToCndmaskPack(const Match& match) {
  for (uint32_t t = 0; t < 2; ++t) {
    SCInst* select = match.GetReplacementInst(t);
    const SCSource half = select->src(1);
    select->SetSrcFull(1, half.opnd, half.subloc, 2, 1);
    select->FoldSrcModifiersIntoImmediate(1);
  }
  SCInst* upper = match.GetReplacementInst(1);
  upper->dstByte = upper->dstWidth = 2;
  upper->SetSrc(upper->GetTiedSrcIndex(), match.GetReplacementInst(0)->GetDst());
}

// A product has the sign that the sum gives it.
void SumPackedProducts(const Match& match) {
  SCInst* both = match.GetReplacementInst(0);
  for (uint32_t r = 0; r < 4; ++r)
    if (Root(match)->GetSrc(r) == match.GetMatchedInst(0)->GetDst() && Root(match)->GetSrcNeg(r)) {
      both->SetSrcNeg(r % 2, !both->GetSrcNeg(r % 2));
      both->FoldSrcModifiersIntoImmediate(r % 2);
    }
}

}  // namespace fix

}  // namespace sc
