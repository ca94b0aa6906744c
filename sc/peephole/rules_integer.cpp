// Integer rules: constants that move through additions, shifts, masks and multiplications.
#include <algorithm>

#include "sc/analysis/uniformity.h"
#include "sc/eval/constant_evaluator.h"
#include "sc/peephole/operations.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

// The constant where the rule has source j of sK.
uint64_t Imm64(const Match& match, uint32_t k, uint32_t j) { return match.GetMatchedImm(k, j); }
uint32_t Imm(const Match& match, uint32_t k, uint32_t j) { return match.GetMatchedImm(k, j); }
uint32_t Shift(const Match& match, uint32_t k, uint32_t j = 1) { return Imm(match, k, j) & 31; }

void SetImm(const Match& match, uint32_t t, uint32_t j, uint32_t value) {
  match.GetReplacementInst(t)->SetSrcImm(j, value);
}
void SetImm64(const Match& match, uint32_t t, uint32_t j, uint64_t value) {
  match.GetReplacementInst(t)->SetSrcImm64(j, value);
}

uint32_t LowBits(uint32_t n) { return n < 32 ? (1u << n) - 1 : ~0u; }
bool IsPowerOf2(uint64_t value) { return value && !(value & (value - 1)); }
uint32_t Log2(uint64_t value) { return __builtin_ctzll(value); }
uint32_t FieldWidth(const Match& match, uint32_t k) { return Imm(match, k, 1) >> 16 & 127; }   // of scalar extracts

bool IsInline(const Match& match, uint32_t value) { return match.compiler->targetInfo->IsInlineConstant32(value); }
bool IsInlineOrNoConstant(const Match& match, const SCSource& source) {
  return !source.opnd->IsImm() || IsInline(match, source.opnd->immLow);
}
bool ReadersTakeLowWord(const SCOperand* result) {
  for (const SCUse& use : result->uses)
    if (use.inst->src(use.srcIndex).subloc + use.inst->src(use.srcIndex).size > 4) return false;
  return true;
}

// Another reader adds to the sum, too, so that the constant moves on to where it may meet others.
bool MovesOn(const Match& match, uint32_t sum, uint32_t reader, uint32_t opcode) {
  return !match.GetMatchedSrc(sum + 1, 1).opnd->IsImm() && AllUsesHaveOpcode(match.GetMatchedInst(reader), opcode);
}

}  // namespace

namespace check {

// ---- Whatever has constant sources only

bool IsKnown(const Match& match) {
  SCValue value;
  return EvaluateConstant(match.GetMatchedInst(0), &value);
}

// ---- Additions

bool PatternAddAddToAdd(const Match& match) {
  return !match.GetMatchedSrc(0, 0).opnd->IsScalarRegister() || IsInline(match, Imm(match, 0, 1) + Imm(match, 1, 1)) ||
         !IsInline(match, Imm(match, 0, 1));
}
bool PatternAddAddToMov(const Match& match) { return Imm(match, 0, 1) + Imm(match, 1, 1) == 0; }

// Two vector instructions become one of three sources, which takes no literal word.
bool FusesThreeSources(const Match& match) {
  return !match.uniformity->IsUniform(match.GetMatchedInst(1)) && match.GetMatchedInst(0)->GetDst()->uses.size() <= 1 &&
         IsInlineOrNoConstant(match, match.GetMatchedSrc(0, 0)) &&
         IsInlineOrNoConstant(match, match.GetMatchedSrc(0, 1)) &&
         IsInlineOrNoConstant(match, match.GetMatchedSrc(1, 1));
}

bool PatternCarryOutToNoCarryOut2(const Match& match) { return match.GetMatchedInst(0)->GetDst(1)->uses.empty(); }

bool PatternVAddImmedAddToAddAddImmed32(const Match& match) { return MovesOn(match, 0, 0, V_ADD_U32); }
bool PatternSAddImmedAddToAddAddImmed32(const Match& match) { return MovesOn(match, 0, 0, S_ADD_U32); }
bool PatternVAddImmedAddToAddAddImmed64(const Match& match) {
  return Imm64(match, 0, 1) < 4096 && MovesOn(match, 0, 0, V_ADD_CO_U64);
}
bool PatternSAddImmedAddToAddAddImmed64(const Match& match) {
  return Imm64(match, 0, 1) < 4096 && MovesOn(match, 0, 0, S_ADD_U64);
}
bool PatternVAddImmedLshlToLshlAddImmed64(const Match& match) {
  return AllUsesHaveOpcode(match.GetMatchedInst(1), V_ADD_CO_U64);
}
bool PatternVAddImmedVaddLshlToVaddLshlAddImmed64(const Match& match) { return MovesOn(match, 0, 2, V_ADD_CO_U64); }

// The sum must stay below 2^32.
bool PatternVAddMergeToMergeAdd(const Match& match) {
  return Imm(match, 0, 1) < 0x80000000 && FitsUnsignedBits(match.GetMatchedInst(0), match.GetMatchedSrcIndex(0, 0), 31);
}

bool PatternVAddAndToAndAdd(const Match& match) {
  const uint32_t cleared = ~Imm(match, 1, 1);
  return !((cleared + 1) & cleared) && !(Imm(match, 0, 1) & cleared);
}

// What the multiplication reads of x and of the sum must be all of it.
bool PatternAddMulI24ToMulI24Add(const Match& match) {
  const uint32_t bits = match.alternative ? 16 : 24;
  return FitsSignedBits(match.GetMatchedInst(0), match.GetMatchedSrcIndex(0, 0), bits) &&
         ProducesSignedBits(match.GetMatchedInst(0), bits);
}
bool PatternAddMulU24ToMulU24Add(const Match& match) {
  const uint32_t bits = match.alternative ? 16 : 24;
  return FitsUnsignedBits(match.GetMatchedInst(0), match.GetMatchedSrcIndex(0, 0), bits) &&
         ProducesUnsignedBits(match.GetMatchedInst(0), bits);
}

// ---- Shifts

bool PatternShiftPair(const Match& match) { return Shift(match, 0) + Shift(match, 1) < 32; }
bool PatternSShftSAddSShiftToSShiftSAdd(const Match& match) { return Shift(match, 0) + Shift(match, 2) < 32; }
bool PatternLshlAshrAndToAnd(const Match& match) { return !(Imm(match, 2, 1) & ~LowBits(32 - Shift(match, 0))); }
bool PatternOrLshlToLshl(const Match& match) { return !(Imm(match, 0, 1) << Shift(match, 1)); }
bool PatternOrShrToShr(const Match& match) { return !(Imm(match, 0, 1) >> Shift(match, 1)); }
bool PatternShlOrToShlAdd(const Match& match) { return !(Imm(match, 1, 1) >> Shift(match, 0)); }
bool PatternSShlSAddToSShlAdd(const Match& match) { return Imm(match, 0, 1) - 1 < 4; }

// (x >> b) | (y << c), of which a mask keeps one alone
bool PatternLshrLshlOrAndToLshrAnd(const Match& match) {
  return Shift(match, 0) + Shift(match, 1) == 32 && !(Imm(match, 3, 1) & ~(~0u >> Shift(match, 0)));
}
bool PatternLshrLshlOrAndToLshlAnd(const Match& match) {
  return Shift(match, 0) + Shift(match, 1) == 32 && !(Imm(match, 3, 1) & LowBits(Shift(match, 1)));
}
// (x >> b << c) & mask with one shift only: the bits that then aren't cleared are outside the mask.
static bool HidesCleared(const Match& match, uint32_t mask) {
  const uint32_t right = Shift(match, 0), left = Shift(match, 1);
  return !(mask & (right >= left ? LowBits(left) : LowBits(right) << (left - right)));
}
bool PatternLshrLshlAndToLshrAnd(const Match& match) { return HidesCleared(match, Imm(match, 2, 1)); }
bool PatternLshrLshlBfiToLshrBfi(const Match& match) { return HidesCleared(match, Imm(match, 2, 0)); }
bool PatternLshrLshlBfiToLshr64(const Match& match) {
  const uint32_t right = Imm(match, 0, 1), left = Shift(match, 1);
  return right < 32 && right + left == 32 && Imm(match, 2, 0) == LowBits(right) << left;
}
bool PatternLshlBfiToAdd(const Match& match) {
  const uint32_t shifted = ~0u << Shift(match, 0), mask = Imm(match, 1, 0), base = Imm(match, 1, 2);
  return (mask & shifted) == shifted && !(base & shifted) && !(base & mask);
}
bool PatternLshlExtendImmedToLshlImmed(const Match& match) {
  const SCSource& source = match.GetMatchedSrc(0, 0);
  return source.size < 4 && source.subloc % 4 == 0 && source.size >= 4 - Shift(match, 0) / 8;
}
bool PatternLshlAddToPack(const Match& match) {
  const SCInst* inst = match.GetMatchedInst(0);
  return inst->src(2).size <= 2 && inst->GetSrcExtend(2) == 1 && inst->src(0).size >= 2 && !inst->GetSrcNeg(0) &&
         !inst->GetSrcAbs(0) && !inst->GetSrcNeg(2) && !inst->GetSrcAbs(2);
}
bool PatternShrToMovSdwa(const Match& match) {
  const SCInst* inst = match.GetMatchedInst(0);
  const SCOperand* value = inst->GetSrc(0);
  const SCTargetInfo* target = match.compiler->targetInfo;
  const uint32_t shift = Imm(match, 0, 1);
  if (value->IsImm() || (shift != 16 && shift != 24)) return false;
  if (!target->HasSubDwordFeature(1) && value->uses.size() <= 1 && inst->GetDst()->uses.size() > 1) return false;
  return value->IsVectorRegister() || target->HasSubDwordFeature(2);
}

// ---- Masks and bit fields

bool HasDisjointMasks(const Match& match) { return !(Imm(match, 0, 1) & Imm(match, 1, 1)); }
bool PatternMaskBitLogicalMaskToBitLogicalMask(const Match& match) { return !(Imm(match, 2, 1) & ~Imm(match, 0, 1)); }
bool PatternSAndN2ImmToSAnd(const Match& match) {
  return !IsInline(match, Imm(match, 0, 1)) || IsInline(match, ~Imm(match, 0, 1));
}
bool PatternShrAndToBfe(const Match& match) {
  const uint32_t mask = Imm(match, 1, 1), width = __builtin_popcount(mask);
  return width && width < 32 && mask == LowBits(width) && Shift(match, 0) + width <= 32;
}
bool PatternLshlShrToBfe(const Match& match) { return Shift(match, 1) && Shift(match, 1) >= Shift(match, 0); }
bool PatternShrBfeUToBfeU(const Match& match) { return Shift(match, 0) + Shift(match, 1) + Shift(match, 1, 2) <= 32; }
bool PatternLshlBfeToBfe(const Match& match) {
  return Shift(match, 1) >= Shift(match, 0) && Shift(match, 1) + Shift(match, 1, 2) <= 32;
}
bool PatternVBfeiVBfeiToVBfei(const Match& match) { return Shift(match, 0, 2) <= Shift(match, 1, 2); }
bool PatternSBfeSBfeToSBfe(const Match& match) {
  return FieldWidth(match, 0) == FieldWidth(match, 1) && !Shift(match, 1);
}
bool PatternSBfeSLshlToSAnd(const Match& match) { return Shift(match, 0) == Shift(match, 1); }
bool PatternSBfeToSAnd(const Match& match) { return !Shift(match, 0); }
static uint32_t ExtendOfPart(const Match& match) {
  return match.GetMatchedSrc(0, 0).size < 4 ? match.GetMatchedInst(0)->GetSrcExtend(0) : 0;
}
bool PatternMovSDWAReadfirtlaneToSBfeu(const Match& match) { return ExtendOfPart(match) == 1; }
bool PatternMovSDWAReadfirtlaneToSBfei(const Match& match) { return ExtendOfPart(match) == 2; }

// ---- Multiplications

bool PatternMulAddToMad24(const Match& match) { return !match.GetMatchedSrc(1, 1).opnd->IsImm(); }
// The lowest 8 bits of the factor's place take the bits that the multiplication doesn't read out of the result.
bool PatternMulLo24ToShift(const Match& match) {
  const uint32_t factor = Imm(match, 0, 1);
  return factor >= 256 && factor < (match.alternative ? 1u << 24 : 1u << 23) && IsPowerOf2(factor);
}
bool PatternMulLo32ToShift(const Match& match) { return IsPowerOf2(Imm(match, 0, 1)); }
bool PatternMul64ToShift(const Match& match) { return IsPowerOf2(Imm64(match, 0, 1)); }
bool PatternMul64ImmToMul32(const Match& match) {
  const uint64_t factor = Imm64(match, 0, 1);
  return factor && !IsPowerOf2(factor) && !uint32_t(factor);
}
bool PatternMulHi32ToShift(const Match& match) {
  const uint32_t factor = Imm(match, 0, 1);
  return factor > 1 && IsPowerOf2(factor) && (match.alternative || factor != 0x80000000);
}
bool PatternSMulToShiftAdd(const Match& match) {
  const uint32_t factor = Imm(match, 0, 1);
  return factor == 3 || factor == 5 || factor == 9 || factor == 17;
}
bool PatternVMulToShiftAdd(const Match& match) {
  const int32_t factor = Imm(match, 0, 1);
  return match.GetMatchedSrc(0, 0).opnd->IsVectorRegister() && factor >= 3 && IsPowerOf2(factor - 1);
}
bool PatternMadU24ToAdd(const Match& match) { return Imm(match, 0, 0) != 1 && Imm(match, 0, 1) != 1; }
bool PatternMadU16ToAdd(const Match& match) { return Imm(match, 0, 1) != 1; }

// ---- 64 bits that need 32 only

bool Needs32Bits(const Match& match) { return ReadersTakeLowWord(match.GetMatchedInst(0)->GetDst()); }
bool PatternLshl64ToLshl32(const Match& match) { return (Imm(match, 0, 1) & 63) < 32 && Needs32Bits(match); }
bool ShiftsByWord(const Match& match) { return Imm(match, 0, 1) & 32; }
bool PatternMergeLshl64ToLshlMerge(const Match& match) {
  const uint32_t shift = Imm(match, 1, 1) & 63;
  return shift < 32 && FitsUnsignedBits(match.GetMatchedInst(0), 0, 32 - shift);
}

// ---- Moves of 64 bits

bool PatternMergeToMov64(const Match& match) {
  const SCInst* merge = match.GetMatchedInst(0);
  return merge->GetDst()->size == 8 && merge->src(0).size == 4 && merge->src(1).size == 4 &&
         merge->SrcContinues(0, merge, 1);
}
static bool ContinuesInMove(const Match& match) {
  return match.GetMatchedInst(1)->SrcContinues(0, match.GetMatchedInst(0), 0);
}
static bool JoinsTwoWords(const Match& match) {
  const SCInst* merge = match.GetMatchedInst(1);
  return merge->GetDst()->size == 8 && merge->src(0).size == 4 && merge->src(1).size == 4;
}
bool PatternMov32MergeToMov64(const Match& match) {
  return JoinsTwoWords(match) && ContinuesInMove(match) && !match.GetMatchedInst(0)->GetSrcExtend(0) &&
         match.GetMatchedSrc(0, 0).size == 4;
}
bool PatternMov64MergeToMov64(const Match& match) {
  const SCSource &whole = match.GetMatchedSrc(0, 0), &low = match.GetMatchedSrc(1, 0);
  return JoinsTwoWords(match) && whole.opnd == low.opnd && whole.subloc == low.subloc && whole.size == 8;
}
bool MovesModifierOut(const Match& match) { return JoinsTwoWords(match) && !ContinuesInMove(match); }
bool PatternMergeImmToMov64(const Match& match) {
  return match.GetMatchedInst(0)->GetDst()->size == 8 &&
         match.compiler->targetInfo->IsInlineConstant64(Imm(match, 0, 0), Imm(match, 0, 1));
}

bool PatternSmovkM0SmovrelsToSmov(const Match& match) {
  const SCSource& base = match.GetMatchedSrc(1, 0);
  return uint64_t(Imm(match, 0, 0)) + base.subloc / 4 < (base.opnd->size + 3u) / 4;
}

}  // namespace check

namespace fix {

// ---- Whatever has constant sources only

void IsKnown(const Match& match) {
  SCValue value;
  EvaluateConstant(match.GetMatchedInst(0), &value);
  SCInst* move = match.GetReplacementInst(0);
  move->SetSrcImmSized(0, value.bits, std::max(move->GetSrcSizeLimit(0), 4u));
}

// ---- Additions

void PatternAddAddToAdd(const Match& match) { SetImm(match, 0, 1, Imm(match, 0, 1) + Imm(match, 1, 1)); }
void PatternAddAddToAdd64(const Match& match) { SetImm64(match, 0, 1, Imm64(match, 0, 1) + Imm64(match, 1, 1)); }
void PatternVAddLshlToLshlAdd32(const Match& match) { SetImm(match, 1, 1, Imm(match, 0, 1) << Shift(match, 1)); }
void PatternVAddLshlToLshlAdd64(const Match& match) {
  SetImm64(match, 1, 1, Imm64(match, 0, 1) << (Imm(match, 1, 1) & 63));
}
void PatternVAddImmedVaddLshlToVaddLshlAddImmed64(const Match& match) {
  SetImm64(match, 2, 1, Imm64(match, 0, 1) << (Imm(match, 2, 1) & 63));
}
void PatternVAddMergeToMergeAdd(const Match& match) { SetImm64(match, 1, 1, Imm(match, 0, 1)); }
void PatternNotAddToSub(const Match& match) { SetImm(match, 0, 0, Imm(match, 1, 1) - 1); }
void PatternAddMul32ToMul32Add(const Match& match) { SetImm(match, 1, 1, Imm(match, 0, 1) * Imm(match, 1, 1)); }
void PatternAddMulI24ToMulI24Add(const Match& match) {
  const uint32_t unread = match.alternative ? 16 : 8;
  SetImm(match, 1, 1, Imm(match, 0, 1) * uint32_t(int32_t(Imm(match, 1, 1) << unread) >> unread));
}
void PatternAddMulU24ToMulU24Add(const Match& match) {
  SetImm(match, 1, 1, Imm(match, 0, 1) * (Imm(match, 1, 1) & LowBits(match.alternative ? 16 : 24)));
}

// ---- Shifts

void PatternShiftPair(const Match& match) { SetImm(match, 0, 1, Shift(match, 0) + Shift(match, 1)); }
void PatternSShftSAddSShiftToSShiftSAdd(const Match& match) {
  SetImm(match, 0, 1, Shift(match, 0) + Shift(match, 2));
  SetImm(match, 1, 1, Imm(match, 1, 1) << Shift(match, 2));
}
void PatternSShlSAddToSShlAdd(const Match& match) {
  match.GetReplacementInst(0)->SetOpcode(S_LSHL1_ADD_U32 + Imm(match, 0, 1) - 1);
}
void PatternLshrLshlAndToLshrAnd(const Match& match) {
  const int32_t right = Shift(match, 0) - Shift(match, 1);
  if (right < 0) match.GetReplacementInst(0)->SetOpcode(V_LSHL_B32);
  SetImm(match, 0, 1, std::abs(right));
}
void PatternLshlAddToLshlAdd(const Match& match) {
  SCInst* fused = match.GetReplacementInst(0);
  const auto extendLike = [&](uint32_t j, uint32_t k, uint32_t source) {
    fused->SetSrcExtend(j, match.GetMatchedInst(k)->GetSrcExtend(match.GetMatchedSrcIndex(k, source)));
    fused->FoldSrcModifiersIntoImmediate(j);
  };
  extendLike(0, 0, 0), extendLike(1, 0, 1), extendLike(2, 1, 1);
}
void ReadsWholeDword(const Match& match) {
  SCInst* inst = match.GetReplacementInst(0);
  inst->SetSrcSublocField(0, inst->src(0).subloc & ~3);
  inst->SetSrcSize(0, 4);
}
void PatternShrToMovSdwa(const Match& match) {
  const SCSource& value = match.GetMatchedSrc(0, 0);
  const uint32_t bytes = Imm(match, 0, 1) / 8;
  match.GetReplacementInst(0)->SetSrcFull(0, value.opnd, value.subloc + bytes, 4 - bytes,
                                          match.GetMatchedInst(0)->opcode == V_ASHR_I32 ? 2 : 1);
}
void PatternMov16ToMovSdwa(const Match& match) {
  const SCSource& value = match.GetMatchedSrc(0, 0);
  match.GetReplacementInst(0)->SetSrcFull(0, value.opnd, value.subloc, 2, 1);
}

// ---- Masks and bit fields

void PatternLshlLshrToAnd(const Match& match) { SetImm(match, 0, 1, ~0u >> Shift(match, 0)); }
void PatternShrLshlToAnd(const Match& match) { SetImm(match, 0, 1, ~0u << Shift(match, 0)); }
void PatternShrAndLshlToAnd(const Match& match) { SetImm(match, 0, 1, Imm(match, 1, 1) << Shift(match, 0)); }
void PatternAndAndToAnd(const Match& match) { SetImm(match, 0, 1, Imm(match, 0, 1) & Imm(match, 1, 1)); }
void PatternAndAndOrToAnd(const Match& match) { SetImm(match, 0, 1, Imm(match, 0, 1) | Imm(match, 1, 1)); }
void PatternSAndN2ImmToSAnd(const Match& match) { SetImm(match, 0, 1, ~Imm(match, 0, 1)); }
void PatternShrAndToBfe(const Match& match) { SetImm(match, 0, 2, __builtin_popcount(Imm(match, 1, 1))); }
void PatternLshlShrToBfe(const Match& match) {
  SetImm(match, 0, 1, Shift(match, 1) - Shift(match, 0));
  SetImm(match, 0, 2, 32 - Shift(match, 1));
}
void PatternShrBfeUToBfeU(const Match& match) { SetImm(match, 0, 1, Shift(match, 0) + Shift(match, 1)); }
void PatternLshlBfeToBfe(const Match& match) { SetImm(match, 0, 1, Shift(match, 1) - Shift(match, 0)); }
void PatternVBfeuVBfeuToVBfeu(const Match& match) {
  SetImm(match, 0, 2, std::min(Shift(match, 0, 2), Shift(match, 1, 2)));
}
void PatternSBfeToSAnd(const Match& match) { SetImm(match, 0, 1, LowBits(FieldWidth(match, 0)) << Shift(match, 0)); }
void PatternMovSDWAReadfirtlaneToSBfeu(const Match& match) {
  const SCSource& part = match.GetMatchedSrc(0, 0);
  match.GetReplacementInst(0)->SetSrcFull(0, part.opnd, part.subloc & ~3, 4);
  SetImm(match, 0, 1, part.size << 19 | part.subloc % 4 * 8);
}

// ---- Multiplications

void PatternSMulSMulToSMul(const Match& match) { SetImm(match, 0, 1, Imm(match, 0, 1) * Imm(match, 1, 1)); }
void PatternSMulSMulToMul64(const Match& match) { SetImm64(match, 0, 1, Imm64(match, 0, 1) * Imm64(match, 1, 1)); }
void PatternMulLo32ShiftToMul(const Match& match) { SetImm(match, 0, 1, Imm(match, 0, 1) << Shift(match, 1)); }
void PatternMulLo32ToShift(const Match& match) {
  SCInst* shift = match.GetReplacementInst(0);
  shift->SetSrcExtend(0, match.GetMatchedInst(0)->GetSrcExtend(match.GetMatchedSrcIndex(0, 0)));
  shift->SetSrcImm(1, Log2(Imm64(match, 0, 1)));
}
void PatternMulHi32ToShift(const Match& match) { SetImm(match, 0, 1, 32 - Log2(Imm(match, 0, 1))); }
void PatternMul64ImmToMul32(const Match& match) { SetImm(match, 1, 1, Imm64(match, 0, 1) >> 32); }
void PatternSMulToShiftAdd(const Match& match) {
  match.GetReplacementInst(0)->SetOpcode(S_LSHL1_ADD_U32 + Log2(Imm(match, 0, 1) - 1) - 1);
}
void PatternVMulToShiftAdd(const Match& match) { SetImm(match, 0, 1, Log2(Imm(match, 0, 1) - 1)); }
void PatternMadU24ToAdd(const Match& match) {
  const uint32_t read = LowBits(match.GetMatchedInst(0)->opcode == V_MAD_U32_U16 ? 16 : 24);
  SetImm(match, 0, 0, (Imm(match, 0, 0) & read) * (Imm(match, 0, 1) & read));
}

// ---- 64 bits that need 32 only

void Needs32Bits(const Match& match) {
  SCInst* inst = match.GetReplacementInst(0);
  inst->GetDst()->size = 4;
  SetSrcHigherBytes(inst, 0, 0), SetSrcHigherBytes(inst, 1, 0);
}
void PatternLshl64ToLshl32(const Match& match) {
  SCInst* inst = match.GetReplacementInst(0);
  inst->GetDst()->size = 4;
  SetSrcHigherBytes(inst, 0, 0);
  inst->SetSrcImm(1, Imm(match, 0, 1) & 31);
}
void PatternLshl64ToLshl32AndMerge(const Match& match) {
  SetSrcHigherBytes(match.GetReplacementInst(0), 0, 0);
  SetImm(match, 0, 1, Imm(match, 0, 1) & 31);
}
void PatternLshr64ToLshr32AndMerge(const Match& match) {
  SetSrcHigherBytes(match.GetReplacementInst(0), 0, 4);
  SetImm(match, 0, 1, Imm(match, 0, 1) & 31);
}

// ---- Moves of 64 bits

void ReadsTwoWords(const Match& match) { match.GetReplacementInst(0)->SetSrcSize(0, 8); }
void PatternMov32MergeToMov64(const Match& match) {
  SCInst* move = match.GetReplacementInst(0);
  move->SetSrcSize(0, 8);
  move->SetSrcNeg(0, match.GetMatchedInst(0)->GetSrcNeg(0));
  move->SetSrcAbs(0, match.GetMatchedInst(0)->GetSrcAbs(0));
}
void PatternMergeImmToMov64(const Match& match) {
  SetImm64(match, 0, 0, Imm(match, 0, 0) | uint64_t(Imm(match, 0, 1)) << 32);
}

void PatternSmovkM0SmovrelsToSmov(const Match& match) {
  const SCSource& base = match.GetMatchedSrc(1, 0);
  match.GetReplacementInst(0)->SetSrcFull(0, base.opnd, base.subloc + 4 * Imm(match, 0, 0), 4);
}

}  // namespace fix

}  // namespace sc
