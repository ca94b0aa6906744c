// Rules of compares and of what selects by them.
#include "sc/core/cfg.h"
#include "sc/eval/constant_evaluator.h"
#include "sc/peephole/operations.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

// Cuts the constant to its low 32 bits. Rules that need the upper half of a 64-bit constant call
// GetMatchedImm themselves.
uint32_t Imm(const Match& match, uint32_t k, uint32_t j) { return match.GetMatchedImm(k, j); }
uint32_t Condition(const Match& match, uint32_t k = 0) { return match.GetMatchedInst(k)->GetCondition(); }
bool IsGreater(uint32_t condition) { return condition == CondGreater || condition == CondGreaterEqual; }
bool IsLess(uint32_t condition) { return condition == CondLess || condition == CondLessEqual; }

// The new compare's modes are those of the old one.
void SetCompare(const Match& match, uint32_t condition, uint32_t k = 0) {
  // k names the matched compare whose mode is taken over: 0 by default, 1 where the compare
  // follows a not, an add or a 64-bit pair.
  SCInst* compare = match.GetReplacementInst(0);
  SetCompareCondition(compare, condition);
  const SCInst* old = match.GetMatchedInst(k);
  if (compare->IsVectorAlu() && old->IsVectorAlu()) compare->AsVectorAlu()->denormMode = old->AsVectorAlu()->denormMode;
}

}  // namespace

namespace check {

// ---- Compares of constants, and of a value with itself

// Where the mode is left open, denormals are what the chip then makes of them.
static bool IsDenormal(const SCInst* compare, uint32_t i) {
  // A denormal has an exponent of zero and a mantissa that isn't: as V_CMP_F32, 0x00000001 is one,
  // while 0 and 0x80000000 are not.
  const uint64_t value = compare->GetSrc(i)->imm;
  switch (compare->opcode) {
    case V_CMP_F16: return value & 0x3FF && !(value & 0x7C00);
    case V_CMP_F32: return value & 0x7FFFFF && !(value & 0x7F800000);
    case V_CMP_F64: return value & 0xFFFFFFFFFFFFF && !(value & 0x7FF0000000000000);
    default: return false;
  }
}
static bool HasOutcome(const Match& match, bool outcome) {
  const SCInst* compare = match.GetMatchedInst(0);
  SCValue value;
  // A denormal operand, or a compare that can't be evaluated, gives neither outcome, so IsTrue and
  // IsFalse may both refuse. That is why one isn't the negation of the other.
  return !IsDenormal(compare, 0) && !IsDenormal(compare, 1) && EvaluateConstant(compare, &value) &&
         value.cond == outcome;
}
bool IsTrue(const Match& match) { return HasOutcome(match, true); }
bool IsFalse(const Match& match) { return HasOutcome(match, false); }
bool SelectsFirst(const Match& match) {
  return EvalCompare(match.GetMatchedInst(0), Imm(match, 0, 0), Imm(match, 0, 1));
}
bool SelectsSecond(const Match& match) { return !SelectsFirst(match); }
bool PatternCmpSameNEToMove(const Match& match) {
  const uint32_t condition = Condition(match);
  // Equal operands make !=, < and > false, and ==, >= and <= true; this check and the next split
  // the six conditions between them.
  return condition == CondNotEqual || condition == CondLess || condition == CondGreater;
}

bool PatternCmpSameEQToMov(const Match& match) {
  const uint32_t condition = Condition(match);
  return condition == CondEqual || condition == CondGreaterEqual || condition == CondLessEqual;
}
// A value can't be equal to two constants.
bool PatternCmpX2BallX2AndToMov(const Match& match) {
  // x == 3 and x == 5 exclude each other. With the same constant twice the result would still
  // depend on x, so that is refused.
  return Condition(match, 0) == CondEqual && Condition(match, 1) == CondEqual &&
         !EvalCompare(match.GetMatchedInst(0), CondEqual, Imm(match, 0, 1), Imm(match, 1, 1));
}

bool PatternCmpX2OppResBallX2AndToNotandMov(const Match& match) {
  // Opposite conditions on one constant, such as x < 5 and x >= 5, can't hold together.
  return Imm(match, 0, 1) == Imm(match, 1, 1) && InvertCompareCondition(match.GetMatchedInst(0)) == Condition(match, 1);
}

// ---- Another compare

bool PatternCmpSwapOperands(const Match& match) { return !match.GetMatchedSrc(0, 1).opnd->IsImm(); }
bool PatternCmpIfToNotCmpIf(const Match& match) {
  const SCBlock* block = match.GetMatchedInst(1)->block;
  // Any other reader of the compare would still expect the outcome that isn't inverted.
  return block->region && !block->region->IsIfWithBreak() && match.GetMatchedInst(0)->GetDst()->uses.size() <= 1;
}
bool PatternCmpCndmaskInvertCondition(const Match& match) {
  return match.compiler->targetInfo->IsInlineConstant32(Imm(match, 1, 1));
}
bool PatternAddCmpToCmpL(const Match& match) {
  // Only equality survives moving the addend across when the sum wraps. For x = 0xFFFFFFFF, x + 1
  // < 5 holds, but x < 4 doesn't.
  return Condition(match, 1) == CondEqual || Condition(match, 1) == CondNotEqual;
}
// If the upper words are the same constant, the lower words decide. The next check is the reverse:
// equal lower words leave the decision to the upper ones.
bool PatternCmp64ToCmp32L(const Match& match) { return match.GetMatchedImm(1, 1) >> 32 == Imm(match, 0, 1); }
bool PatternCmp64ToCmp32H(const Match& match) { return Imm(match, 1, 1) == Imm(match, 0, 0); }

// Registers with a number of their own must begin at an even one.
bool PatternCmpCmpAndToCmp64(const Match& match) {
  const SCInst *low = match.GetMatchedInst(0), *high = match.GetMatchedInst(1);
  for (uint32_t j = 0; j < 2; ++j) {
    const SCSource& source = low->src(j);
    // The second compare's operand that pairs with j need not sit at index j.
    const uint32_t i = match.GetMatchedSrcIndex(1, j);
    // Both compares must read whole words, and the high word must follow the low one in the same
    // value, because the fix merely widens the low compare's sources to 8 bytes.
    if (source.size != 4 || high->src(i).size != 4 || !low->SrcContinues(j, high, i)) return false;
    if (source.opnd->IsHardwareRegKind() && source.opnd->reg % 2) return false;
  }
  return true;
}
// A negative result means that no such condition exists. The fix stores the result without
// looking, so this has to pass first.
bool PatternCmpOrNanToCmp1(const Match& match) { return OrUnorderedCompareCondition(Condition(match)) >= 0; }
bool PatternCmpOrNanToCmp3(const Match& match) {
  const uint64_t value = match.GetMatchedImm(0, 1);
  // Without its sign, anything above infinity is a NaN: 0x7FC00000 is one, 0x7F800000 isn't.
  // Against a NaN constant the merged compare would be true for every x, the old pair only for x
  // that is a NaN.
  const bool isNan = match.alternative ? (value & INT64_MAX) > 0x7FF0000000000000 : (value & INT32_MAX) > 0x7F800000;
  return !isNan && PatternCmpOrNanToCmp1(match);
}
bool PatternCmpX2AndToCmpMovX2(const Match& match) { return Condition(match, 0) == Condition(match, 1); }

// ---- Minimum and maximum

bool ComparesGreater(const Match& match) { return IsGreater(Condition(match)); }
bool ComparesLess(const Match& match) { return IsLess(Condition(match)); }
bool PatternCmpGTCndmaskToMin(const Match& match) {
  // x > 7 ? 8 : x is min(x, 8). At the largest value of the type, signed or unsigned by the
  // alternative, bound + 1 would leave the range, so that bound is refused.
  const uint32_t bound = Imm(match, 0, 1), most = match.alternative ? UINT32_MAX : INT32_MAX;
  return bound != most && Imm(match, 1, 1) == bound + 1;
}

// ---- A scalar select by what another one of two constants gave

static bool OuterOutcome(const Match& match, uint32_t inner) {
  const SCInst* outer = match.GetMatchedInst(1);
  const uint64_t value = Imm(match, 0, inner);
  // The constant may stand on either side of the outer compare, and its side is kept, since a < b
  // isn't b < a.
  return outer->GetSrc(0)->IsImm() ? EvalCompare(outer, Imm(match, 1, 0), value)
                                   : EvalCompare(outer, value, Imm(match, 1, 1));
}
// With choices 1 and 0, an outer "!= 0" repeats the inner condition and "== 0" inverts it. If both
// choices give the same outcome, neither check passes.
bool KeepsChoice(const Match& match) { return OuterOutcome(match, 2) && !OuterOutcome(match, 3); }
bool InvertsChoice(const Match& match) { return !OuterOutcome(match, 2) && OuterOutcome(match, 3); }

}  // namespace check

namespace fix {

void KeepsCondition(const Match& match) { SetCompare(match, Condition(match)); }
void InvertsCondition(const Match& match) { SetCompare(match, InvertCompareCondition(match.GetMatchedInst(0))); }
void PatternCmpSwapOperands(const Match& match) { SetCompare(match, SwapCompareCondition(Condition(match))); }
void PatternCmpOrNanToCmp1(const Match& match) { SetCompare(match, OrUnorderedCompareCondition(Condition(match))); }

void PatternNotCmpToCmpL(const Match& match) {
  // A bitwise not reverses the order, so ~x < 5 becomes x > ~5; equality stays as it is.
  SetCompare(match, SwapCompareCondition(Condition(match, 1)), 1);
  match.GetReplacementInst(0)->SetSrcImm(1, ~Imm(match, 1, 1));
}
void PatternAddCmpToCmpL(const Match& match) {
  SetCompare(match, Condition(match, 1), 1);
  // x + 3 == 10 becomes x == 7. The difference may wrap, as the sum did: x + 3 == 1 becomes x ==
  // 0xFFFFFFFE.
  match.GetReplacementInst(0)->SetSrcImm(1, Imm(match, 1, 1) - Imm(match, 0, 1));
}
void PatternCmp64ToCmp32L(const Match& match) {
  SetCompare(match, Condition(match, 1), 1);
  match.GetReplacementInst(0)->SetSrcImm(1, Imm(match, 1, 1));
}
void PatternCmp64ToCmp32H(const Match& match) {
  SetCompare(match, Condition(match, 1), 1);
  // Shifts the full constant, as Imm would already have dropped the upper word.
  match.GetReplacementInst(0)->SetSrcImm(1, match.GetMatchedImm(1, 1) >> 32);
}
void PatternCmpCmpAndToCmp64(const Match& match) {
  for (uint32_t j = 0; j < 2; ++j) match.GetReplacementInst(0)->SetSrcSize(j, 8);
}

void PatternCmpf16CndmaskCvtCmpToCmpx(const Match& match) {
  // SetCompare brings over only condition and denormal mode; the source modifiers need a copy of
  // their own.
  SetCompare(match, Condition(match));
  match.GetReplacementInst(0)->CopyModifiers(match.GetMatchedInst(0)->AsVectorAlu());
}

// The constants that a scalar select chooses from take the operation behind it.
template <class Operation>
static void SetChoices(const Match& match, Operation operation) {
  SetCompare(match, Condition(match));
  // Sources 0 and 1 are still compared, 2 and 3 are the choices: (c ? 12 : 3) & 6 becomes c ? 4 :
  // 2.
  for (uint32_t j = 2; j < 4; ++j)
    match.GetReplacementInst(0)->SetSrcImm(j, operation(Imm(match, 0, j), Imm(match, 1, 1)));
}
void PatternCmpselAndToCmpsel(const Match& match) {
  SetChoices(match, [](uint32_t a, uint32_t b) { return a & b; });
}
void PatternCmpselOrToCmpsel(const Match& match) {
  SetChoices(match, [](uint32_t a, uint32_t b) { return a | b; });
}
void PatternCmpselAddToCmpsel(const Match& match) {
  SetChoices(match, [](uint32_t a, uint32_t b) { return a + b; });
}

}  // namespace fix

}  // namespace sc
