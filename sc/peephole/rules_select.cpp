// Rules for selects between constants. What is computed of them is known for each way the selects go.
#include "sc/eval/constant_evaluator.h"
#include "sc/peephole/operations.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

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
  // Whether denormals count is settled only when the whole program is known.
  bool Evaluate(const SCInst* inst, SCValue* result) const {
    if (!EvaluateConstant(inst, result, this)) return false;
    if (inst->row().srcType != SCTypeFloat) return true;
    const auto isDenormal = [](uint32_t f) { return !(f >> 23 & 0xFF) && f << 9; };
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

// The root's outcomes by the conditions c0 and c1 of the first two selects: bit 2 · c0 + c1. -1: not known.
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

}  // namespace

namespace check {

bool PatternCndmaskAddToCndmask(const Match& match) {
  SCValue result;
  return ChosenValues(match, 0).GetRoot(&result) && ChosenValues(match, ~0u).GetRoot(&result);
}

bool PatternCndmaskCndmaskCmpToFalse(const Match& match) { return OutcomesOf(match) == 0; }
bool PatternCndmaskCndmaskCmpToTrue(const Match& match) { return OutcomesOf(match) == 15; }
bool PatternCndmaskCndmaskCmpToMov1(const Match& match) { return OutcomesOf(match) == 12; }
bool PatternCndmaskCndmaskCmpToMov2(const Match& match) { return OutcomesOf(match) == 10; }
bool PatternCndmaskCndmaskCmpToNot1(const Match& match) { return OutcomesOf(match) == 3; }
bool PatternCndmaskCndmaskCmpToNot2(const Match& match) { return OutcomesOf(match) == 5; }
bool PatternCndmaskCndmaskCmpToAndIU(const Match& match) { return OutcomesOf(match) == 8; }
bool PatternCndmaskCndmaskCmpToAndN2IU(const Match& match) { return OutcomesOf(match) == 4; }
bool PatternCndmaskCndmaskCmpToLogical(const Match& match) { return MaskOperation(OutcomesOf(match)); }
bool PatternCndmaskCndmaskCmpToLogicalSwapped(const Match& match) {
  const int32_t outcomes = OutcomesOf(match);
  return outcomes == 2 || outcomes == 11;
}

}  // namespace check

namespace fix {

void PatternCndmaskAddToCndmask(const Match& match) {
  SCInst* select = match.GetReplacementInst(match.pattern->targetCount - 1);
  for (uint32_t i = 0; i < 2; ++i) {
    SCValue result;
    ChosenValues(match, i ? ~0u : 0).GetRoot(&result);
    select->SetSrcImm(i, uint32_t(result.bits));
  }
}

void PatternCndmask0xCmpEQToCmpOrN2(const Match& match) {
  match.GetReplacementInst(0)->AsVectorAlu()->denormMode = match.GetMatchedInst(1)->AsVectorAlu()->denormMode;
}

void PatternCndmaskCndmaskCmpToLogical(const Match& match) {
  match.GetReplacementInst(0)->SetOpcode(MaskOperation(OutcomesOf(match)));
}
void PatternCndmaskCndmaskCmpToLogicalSwapped(const Match& match) {
  if (OutcomesOf(match) == 11) match.GetReplacementInst(0)->SetOpcode(S_ORN2_B64);
}

}  // namespace fix

}  // namespace sc
