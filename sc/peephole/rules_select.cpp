// Rules of compares, and of selects between constants: what is computed of these is known for each way the selects go.
#include "sc/eval/constant_evaluator.h"
#include "sc/peephole/operations.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

// What becomes of denormals, some instructions leave to the program's mode, which is known only in the end.
bool SettlesDenormals(const SCInst* inst) {
  const uint32_t mode = inst->AsVectorAlu()->denormMode;
  return inst->compiler()->targetInfo->IsSpecialFlagOpcode(inst->opcode) && mode >= DenormFlushAll &&
         mode <= DenormKeepAll;
}

// What the matched instructions compute where select k of the rule takes its source 1 if bit k is set, else source 0.
class ChosenValues : public SCKnownValues {
 public:
  ChosenValues(const Match& match, uint32_t sides) : match_(match), sides_(sides) {}

  bool GetValue(const SCOperand* value, uint32_t (&words)[4]) const override {
    for (uint32_t k = 0; k + 1 < match_.pattern->sourceCount; ++k) {
      const SCInst* inst = match_.GetMatchedInst(k);
      if (inst->GetDst() != value) continue;
      if (inst->opcode != V_CNDMASK_B32) {
        SCValue result;
        if (!Evaluate(inst, &result)) return false;
        words[0] = uint32_t(result.bits), words[1] = result.bits >> 32;
        return true;
      }
      const SCOperand* chosen = inst->GetSrc(sides_ >> k & 1);
      if (!chosen->IsImm()) return GetValue(chosen, words);
      words[0] = chosen->immLow, words[1] = chosen->imm >> 32;
      return true;
    }
    return false;
  }
  bool GetRoot(SCValue* result) const {
    return Evaluate(match_.GetMatchedInst(match_.pattern->sourceCount - 1), result);
  }

 private:
  bool Evaluate(const SCInst* inst, SCValue* result) const {
    if (!EvaluateConstant(inst, result, this)) return false;
    if (inst->row().srcType != SCTypeFloat) return true;
    const bool isSettled = SettlesDenormals(inst);
    const auto isDenormal = [isSettled](uint32_t f) { return !isSettled && !(f >> 23 & 0xFF) && f << 9; };
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      uint32_t words[4] = {inst->GetSrc(i)->immLow};
      if ((inst->GetSrc(i)->IsImm() || GetValue(inst->GetSrc(i), words)) && isDenormal(words[0])) return false;
    }
    const bool isNaN = uint32_t(result->bits) << 1 > 0xFF000000;   // which one depends on the order of sources
    return inst->IsCompare() || (!isDenormal(result->bits) && !isNaN);
  }

  const Match& match_;
  uint32_t sides_;
};

}  // namespace

namespace check {

// ---- Compares

static bool IsDenormal(const SCInst* compare, uint32_t i) {
  const uint64_t value = compare->GetSrc(i)->imm;
  switch (compare->opcode) {
    case V_CMP_F16: return value & 0x3FF && !(value & 0x7C00);
    case V_CMP_F32: return value & 0x7FFFFF && !(value & 0x7F800000);
    case V_CMP_F64: return value & 0xFFFFFFFFFFFFF && !(value & 0x7FF0000000000000);
    default: return false;
  }
}
bool HasOutcome(const SCInst* compare, bool outcome) {
  if (!SettlesDenormals(compare) && (IsDenormal(compare, 0) || IsDenormal(compare, 1))) return false;
  SCValue value;
  return EvaluateConstant(compare, &value) && value.cond == outcome;
}

// Registers with a number of their own must begin at an even one.
bool PatternCmpCmpAndToCmp64(const Match& match) {
  const SCInst *low = match.GetMatchedInst(0), *high = match.GetMatchedInst(1);
  for (uint32_t j = 0; j < 2; ++j) {
    const SCSource& source = low->src(j);
    const uint32_t i = match.GetMatchedSrcIndex(1, j);
    if (source.size != 4 || high->src(i).size != 4 || !low->SrcContinues(j, high, i)) return false;
    if (source.opnd->IsHardwareRegKind() && source.opnd->reg % 2) return false;
  }
  return true;
}
bool PatternCmpOrNanToCmp3(const Match& match) {
  const uint64_t value = match.GetMatchedImm(0, 1);
  const bool isNan = match.alternative ? (value & INT64_MAX) > 0x7FF0000000000000 : (value & INT32_MAX) > 0x7F800000;
  return !isNan && OrUnorderedCompareCondition(match.GetMatchedInst(0)->GetCondition()) >= 0;
}

// ---- Selects between constants

// What the root compares to, by the conditions c0 and c1 of the first two selects: bit 2 · c0 + c1 is set where it holds.
// So 12 is c0, 10 is c1, and 8 is c0 and c1. -1: not known.
int32_t OutcomesOf(const Match& match) {
  int32_t outcomes = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    SCValue result;
    if (!ChosenValues(match, i >> 1 | (i & 1) << 1).GetRoot(&result)) return -1;
    outcomes |= int32_t(result.cond) << i;
  }
  return outcomes;
}

// The operation on c0 and c1 that has these outcomes.
uint32_t MaskOperation(int32_t outcomes) {
  switch (outcomes) {
    case 1: return LANEMASK_NOR;
    case 4: return LANEMASK_ANDN2;
    case 6: return LANEMASK_XOR;
    case 7: return LANEMASK_NAND;
    case 8: return LANEMASK_AND;
    case 9: return LANEMASK_XNOR;
    case 13: return LANEMASK_ORN2;
    case 14: return LANEMASK_OR;
    default: return 0;
  }
}

bool HasKnownResults(const Match& match) {
  SCValue result;
  return ChosenValues(match, 0).GetRoot(&result) && ChosenValues(match, ~0u).GetRoot(&result);
}

}  // namespace check

namespace fix {

void SelectResults(const Match& match) {
  SCInst* select = match.GetReplacementInst(match.pattern->targetCount - 1);
  for (uint32_t i = 0; i < 2; ++i) {
    SCValue result;
    ChosenValues(match, i ? ~0u : 0).GetRoot(&result);
    select->SetSrcImm(i, uint32_t(result.bits));
  }
}

}  // namespace fix

}  // namespace sc
