// Integer rules: additions, shifts, masks, multiplications, and moves of 64 bits.
#include <algorithm>

#include "sc/analysis/uniformity.h"
#include "sc/eval/constant_evaluator.h"
#include "sc/peephole/operations.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

bool IsInlineOrNoConstant(const Match& match, const PeepholePlace& a) {
  return !a->IsImm() || match.compiler->targetInfo->IsInlineConstant32(a->immLow);
}

}  // namespace

namespace check {

// Whatever has constant sources only.
bool IsKnown(const Match& match) {
  SCValue value;
  return EvaluateConstant(match.GetMatchedInst(0), &value);
}

// Two vector instructions become one of three sources, which takes no literal word.
bool FusesThreeSources(const Match& match) {
  return !match.uniformity->IsUniform(match.GetMatchedInst(1)) && match.GetMatchedInst(0)->GetDst()->uses.size() <= 1 &&
         IsInlineOrNoConstant(match, {match, 0, 0}) && IsInlineOrNoConstant(match, {match, 0, 1}) &&
         IsInlineOrNoConstant(match, {match, 1, 1});
}

// What a shift to the right and one to the left clear, and a single one by the difference doesn't.
uint32_t ClearedByShifts(uint32_t right, uint32_t left) {
  return right >= left ? LowBits(left) : LowBits(right) << (left - right);
}

// A byte or a half of a register can be read by itself.
bool MovesPart(const Match& match, uint32_t bits) {
  const SCInst* inst = match.GetMatchedInst(0);
  const SCSource& value = match.GetMatchedSrc(0, 0);
  const SCTargetInfo* target = match.compiler->targetInfo;
  if (value.opnd->IsImm() || (bits != 8 && bits != 16) || value.size * 8u < bits) return false;
  if (!target->HasSubDwordFeature(SubDwordVectors) && value.opnd->uses.size() <= 1 && inst->GetDst()->uses.size() > 1) return false;
  return value.opnd->IsVectorRegister() || target->HasSubDwordFeature(SubDwordScalars);
}

bool JoinsTwoWords(const SCInst* merge) {
  return merge->GetDst()->size == 8 && merge->src(0).size == 4 && merge->src(1).size == 4;
}

}  // namespace check

namespace fix {

void SetKnownValue(const Match& match) {
  SCValue value;
  EvaluateConstant(match.GetMatchedInst(0), &value);
  SCInst* move = match.GetReplacementInst(0);
  move->SetSrcImmSized(0, value.bits, std::max(move->GetSrcSizeLimit(0), 4u));
}

// One shift by the difference.
void ShiftOnce(const Match& match) {
  const int32_t right = shift(match.GetMatchedImm(0, 1)) - shift(match.GetMatchedImm(1, 1));
  if (right < 0) match.GetReplacementInst(0)->SetOpcode(V_LSHL_B32);
  match.GetReplacementInst(0)->SetSrcImm(1, std::abs(right));
}
void PatternLshlAddToLshlAdd(const Match& match) {
  SCInst* fused = match.GetReplacementInst(0);
  const auto extendLike = [&](uint32_t j, uint32_t k, uint32_t source) {
    fused->SetSrcExtend(j, match.GetMatchedInst(k)->GetSrcExtend(match.GetMatchedSrcIndex(k, source)));
    fused->FoldSrcModifiersIntoImmediate(j);
  };
  extendLike(0, 0, 0), extendLike(1, 0, 1), extendLike(2, 1, 1);
}
void ReadWholeDword(const Match& match) {
  SCInst* inst = match.GetReplacementInst(0);
  inst->SetSrcSublocField(0, inst->src(0).subloc & ~3);
  inst->SetSrcSize(0, 4);
}

// Of 64 bits, 32 are needed.
void ComputeLowWord(const Match& match) {
  SCInst* inst = match.GetReplacementInst(0);
  inst->GetDst()->size = 4;
  SetSrcHigherBytes(inst, 0, 0), SetSrcHigherBytes(inst, 1, 0);
}
void ShiftLowWord(const Match& match) {
  SCInst* inst = match.GetReplacementInst(0);
  inst->GetDst()->size = 4;
  SetSrcHigherBytes(inst, 0, 0);
  inst->SetSrcImm(1, shift(match.GetMatchedImm(0, 1)));
}

void PatternMov32MergeToMov64(const Match& match) {
  SCInst* move = match.GetReplacementInst(0);
  move->SetSrcSize(0, 8);
  move->SetSrcNeg(0, match.GetMatchedInst(0)->GetSrcNeg(0));
  move->SetSrcAbs(0, match.GetMatchedInst(0)->GetSrcAbs(0));
}

}  // namespace fix

}  // namespace sc
