// What is known before the program runs isn't computed: constants, tests that always go one way, products of numbers
// that fit into 24 bits, operations that give back one of their sources.
//
// First all values are found that hold wherever the program is (known_values.h).
// Then we walk down the tree of dominators:
// behind a test, more is known of what it has tested, and so of all that is computed from that there.
//
//     if (x > 10)          x is 11 to 0x7FFFFFFF
//       if (x > 3) …       … so this one holds
//
// A test tells something only of blocks that its own edge alone leads to. Of a mask, it tells what it is in the lanes
// that run there: whoever branches or chooses by it again knows the way. What follows for numbers of 16 and 64 bits, and
// for parts of vectors, whoever tests them again finds by looking up that way.
//
// Truth values that became numbers become masks again: of a value that is one of two constants, by a mask, we also know
// what others make of either.
//
//     a = V_CNDMASK_B32 0, -1, p        -1 where p is set, 0 elsewhere
//     b = V_XOR_B32 a, -1               0, -1
//     q = V_CMP_U32 b, 0 (≠)            no, yes: who asks for q asks for not p
#include <algorithm>
#include <initializer_list>

#include "sc/analysis/movement.h"
#include "sc/core/build.h"
#include "sc/core/dominators.h"
#include "sc/core/switch_list.h"
#include "sc/opt/values/known_values.h"
#include "sc/opt/values/passes.h"
#include "sc/opt/values/same_value.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

using Value = SC_CurrentValue;

constexpr uint32_t kTop = 0x7FFFFFFF;

// One of two numbers in each lane.
struct Choice {
  SCOperand* mask = nullptr;                     // null: it isn't known to be
  uint32_t numbers[2] = {};                      // where the mask is clear, and where it is set
};

// What is known where such a value is one of them.
class OneWay : public SCKnownValues {
 public:
  OneWay(const SCValueFacts* facts, const SCOperand* value, uint32_t number)
      : facts_(facts), value_(value), number_(number) {}
  bool GetValue(const SCOperand* operand, uint32_t (&words)[4]) const override {
    if (operand != value_) return facts_->GetValue(operand, words);
    words[0] = number_, words[1] = words[2] = words[3] = 0;
    return true;
  }

 private:
  const SCValueFacts* facts_;
  const SCOperand* value_;
  uint32_t number_;
};

class Simplifier {
 public:
  explicit Simplifier(SCCFG* cfg)
      : cfg_(cfg),
        compiler_(cfg->compiler),
        facts_(cfg),
        path_(compiler_->passArena()),
        before_(compiler_->passArena()),
        choices_(compiler_->passArena()),
        masks_(compiler_->passArena()) {
    choices_.Resize(compiler_->nextInstId);
    masks_.Resize(compiler_->nextInstId);
  }

  void Run() {
    cfg_->RebuildDominatorsAndLoops();
    facts_.Compute();
    for (FuncRegion* function : cfg_->functions)
      WalkDominated(function->entry, [this](SCBlock* block) { Enter(block); }, [this](SCBlock*) { Leave(); });
  }

 private:
  struct Before {                                // what was known of a value above
    const SCInst* inst;
    Value value;
  };

  void Enter(SCBlock* block) {
    path_.PushBack(before_.size());
    if (!facts_.IsReachable(block)) return;
    LearnFromTest(block);
    if (const SCInst* mask = MaskBefore(block); mask && mask->id < masks_.size()) {
      const SCInst* branch = block->preds[0]->GetBranchInst();
      const bool holds = (branch->opcode == IF_TRUE) == (block->preds[0]->succs[0] == block);
      if (masks_[mask->id] == Unknown) masks_[mask->id] = holds ? Set : Clear, before_.PushBack({mask, {}});
    }
    for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
      next = inst->GetNextInst();
      SimplifyInst(inst);
    }
    DecideBranch(block);
  }
  void Leave() {
    for (const uint32_t count = path_.PopBack(); before_.size() > count; before_.PopBack())
      if (before_.back().inst->GetDst()->kind == kind::MaskTemp) masks_[before_.back().inst->id] = Unknown;
      else facts_.SetValue(before_.back().inst, before_.back().value);
  }

  // What the only way into the block asks.
  static const SCInst* MaskBefore(const SCBlock* block) {
    if (block->preds.size() != 1 || block->IsFuncEntry() || block->preds[0]->succs.size() != 2) return nullptr;
    const SCInst* branch = block->preds[0]->GetBranchInst();
    if (!branch || (branch->opcode != IF_TRUE && branch->opcode != IF_FALSE)) return nullptr;
    const SCInst* mask = branch->GetSrcDefInst(0);
    return mask && mask->GetDst() == branch->GetSrc(0) && mask->GetDst()->kind == kind::MaskTemp ? mask : nullptr;
  }

  // ---- Tests

  void LearnFromTest(SCBlock* block) {
    if (block->preds.size() != 1 || block->IsFuncEntry()) return;
    const SCValueFacts::Test test = SCValueFacts::TestOf(block->preds[0]);
    if (!test.inst) return;
    const uint32_t condition = block->preds[0]->succs[0] == block ? test.condition : InvertCondition(test.condition);
    const Value a = facts_.RangeOf(test.inst, 0), b = facts_.RangeOf(test.inst, 1);
    Learn(test, 0, a, condition, b);
    Learn(test, 1, b, MirrorCondition(condition), a);
  }

  // A branch that always goes one way says so. One that all lanes take alike stays such: else they would seem to leave a
  // loop one by one.
  void DecideBranch(SCBlock* block) {
    SCInst* branch = block->GetBranchInst();
    if (!branch || block->succs.size() != 2) return;
    int32_t way = -1;
    const bool isUniform = branch->opcode == SIF_CMP_I32 || branch->opcode == SIF_CMP_U32;
    if (isUniform) way = facts_.WayOf(block);
    else if ((branch->opcode == IF_TRUE || branch->opcode == IF_FALSE) && MaskOf(branch, 0) != Unknown)
      way = (MaskOf(branch, 0) == Set) != (branch->opcode == IF_TRUE);
    if (way < 0) way = WayByEarlierTests(block);
    if (way < 0) return;
    SCInst* decided = isUniform ? Build(compiler_, SIF_CMP_U32, 0, 0, way == 0 ? CondEqual : CondNotEqual)
                                : Build(compiler_, IF_TRUE, Lanes{way == 0});
    decided->origin = branch->origin;
    block->InsertBefore(branch, decided);
    branch->Remove();
    compiler_->isClean = false;
  }

  // A branch's question about a number and a constant. Successor 0 is taken when the answer is yes.
  struct Question {
    const SCInst* inst = nullptr;                // null: it asks something else
    uint32_t source, condition, bits;
    bool isSigned;
    uint64_t constant;
  };
  static Question QuestionOf(const SCBlock* block) {
    const SCInst* branch = block->GetBranchInst();
    if (!branch || block->succs.size() != 2 || block->succs[0] == block->succs[1]) return {};
    const bool byMask = branch->opcode == IF_TRUE || branch->opcode == IF_FALSE;
    const SCInst* inst = byMask ? branch->GetSrcDefInst(0) : branch;
    if (!inst || (byMask && inst->GetDst() != branch->GetSrc(0))) return {};
    Question q;
    switch (inst->opcode) {
      case V_CMP_I16: case V_CMP_U16: q.bits = 16; break;
      case V_CMP_I32: case V_CMP_U32: case SIF_CMP_I32: case SIF_CMP_U32: q.bits = 32; break;
      case V_CMP_I64: case V_CMP_U64: q.bits = 64; break;
      default: return {};
    }
    q.isSigned = inst->row().srcType == SCTypeSigned;
    q.condition = inst->GetCondition();
    q.source = inst->GetSrc(0)->IsImm();
    const SCOperand* constant = inst->GetSrc(!q.source);
    if (!constant->IsImm() || inst->ModifiesSources() || !q.condition || q.condition > CondLessEqual) return {};
    if (q.source) q.condition = MirrorCondition(q.condition);
    if (branch->opcode == IF_FALSE) q.condition = InvertCondition(q.condition);
    q.constant = (q.bits == 64 ? constant->imm : constant->immLow) & ~uint64_t(0) >> (64 - q.bits);
    q.inst = inst;
    return q;
  }

  int32_t WayByEarlierTests(const SCBlock* block) const {
    const Question q = QuestionOf(block);
    uint32_t left = 64;                          // blocks that are looked at
    for (; q.inst && block && left--; block = block->dom.parent) {
      if (block->preds.size() != 1 || block->IsFuncEntry()) continue;
      Question earlier = QuestionOf(block->preds[0]);
      if (!earlier.inst || earlier.bits != q.bits || !IsSameSource(earlier.inst, earlier.source, q.inst, q.source))
        continue;
      if (block->preds[0]->succs[0] != block) earlier.condition = InvertCondition(earlier.condition);
      const int32_t answer = AnswerAfter(earlier, q);
      if (answer >= 0) return !answer;
    }
    return -1;
  }

  // Of a number for which the answer to an earlier question was yes: 1 yes, 0 no, -1 it depends.
  static int32_t AnswerAfter(const Question& earlier, const Question& q) {
    const bool isOrdered = earlier.condition > CondNotEqual;
    if (isOrdered && q.condition > CondNotEqual && earlier.isSigned != q.isSigned) return -1;
    const uint64_t most = ~uint64_t(0) >> (64 - q.bits), sign = most / 2 + 1;
    const uint64_t flip = (isOrdered ? earlier : q).isSigned ? sign : 0;   // so that signed numbers stand in order, too
    const uint64_t a = earlier.constant ^ flip, b = q.constant ^ flip;
    uint64_t low = 0, high = most;
    switch (earlier.condition) {
      case CondEqual: low = high = a; break;
      case CondNotEqual: return a != b || q.condition > CondNotEqual ? -1 : q.condition == CondNotEqual;
      case CondGreater: low = a + (a != most); break;
      case CondGreaterEqual: low = a; break;
      case CondLess: high = a - (a != 0); break;
      case CondLessEqual: high = a; break;
    }
    const auto outcome = [](bool always, bool never) { return always ? 1 : never ? 0 : -1; };
    switch (q.condition) {
      case CondEqual: return outcome(low == b && high == b, b < low || b > high);
      case CondNotEqual: return outcome(b < low || b > high, low == b && high == b);
      case CondGreater: return outcome(low > b, high <= b);
      case CondGreaterEqual: return outcome(low >= b, high < b);
      case CondLess: return outcome(high < b, low >= b);
      default: return outcome(high <= b, low > b);
    }
  }

  enum Mask : uint8_t { Unknown, Clear, Set };   // in the lanes that run: not where others help with derivatives
  Mask MaskOf(const SCInst* inst, uint32_t i) const {
    const SCInst* def = inst->GetSrcDefInst(i);
    if (!def || def->id >= masks_.size() || def->GetDst() != inst->GetSrc(i)) return Unknown;
    return inst->block->flags & SCBlockDerivatives || !IsInLoopOf(def, inst) ? Unknown : masks_[def->id];
  }

  // Source i, which was known as `own`, stands so to the other one.
  void Learn(const SCValueFacts::Test& test, uint32_t i, Value own, uint32_t condition, const Value& other) {
    const SCInst* def = test.inst->GetSrcDefInst(i);
    const SCSource& source = test.inst->src(i);
    if (!def || def->GetDst() != source.opnd || source.opnd->size != 4 || source.size != 4) return;
    if (source.opnd->kind != kind::VectorTemp && source.opnd->kind != kind::ScalarTemp) return;
    if (test.inst->GetSrcNeg(i) || test.inst->GetSrcAbs(i) || own.state == Value::Constant) return;
    uint32_t low = 0, high = ~0u;
    const bool isSigned = test.isSigned;
    switch (condition) {
      case CondEqual: low = other.low, high = other.high; break;
      case CondGreater: case CondGreaterEqual:
        if (isSigned && other.high > kTop) return;             // it may be less than 0, and so may this
        low = other.low + (condition == CondGreater && ~other.low), high = isSigned ? kTop : ~0u;
        break;
      case CondLess: case CondLessEqual:
        if (isSigned && (other.high > kTop || own.high > kTop)) return;
        high = other.high - (condition == CondLess && other.high);
        break;
      default: return;
    }
    low = std::max(low, own.low), high = std::min(high, own.high);
    if (low > high || (low == own.low && high == own.high)) return;   // it never runs
    before_.PushBack({def, facts_.ValueOf(def)});
    facts_.SetValue(def, Value::Number(low, high));
  }

  // ---- Instructions

  void SimplifyInst(SCInst* inst) {
    SCOperand* result = inst->GetDst();
    if (!result || result->uses.empty() || inst->flags & (SCFlagKeep | SCFlagCrossLane)) return;
    if (result->kind != kind::VectorTemp && result->kind != kind::ScalarTemp && result->kind != kind::MaskTemp) return;
    if (!inst->IsPhi()) {
      if (!inst->IsAlu()) return;
      const Value now = facts_.Evaluate(inst), &old = facts_.ValueOf(inst);
      if (now.state != Value::NotYet && now.high - now.low < old.high - old.low) facts_.SetValue(inst, now);
    }
    for (uint32_t i = 1; i < inst->GetNumDsts(); ++i)
      if (inst->GetDst(i) && !inst->GetDst(i)->uses.empty()) return;
    if (BecomeConstant(inst) || inst->IsPhi()) return;
    if (result->kind == kind::MaskTemp && inst->IsCompare()) return ReadChoice(inst);
    if (result->size != 4 || result->kind == kind::MaskTemp || inst->dstWidth != 4 || inst->ModifiesResult()) return;
    NoteChoice(inst);
    const int32_t same = SourceThatStays(inst);
    if (same >= 0) ReplaceByMove(inst, same);
    else if (!SubtractInstead(inst) && !SimplifyMultiplyAdd(inst) && !NarrowMultiply(inst)) DistributeOverSum(inst);
  }

  bool BecomeConstant(SCInst* inst) {
    const Value& value = facts_.ValueOf(inst);
    if (value.state != Value::Constant || (inst->GetSrcCount() == 1 && inst->GetSrc(0)->IsImm())) return false;
    SCOperand* result = inst->GetDst();
    SCInst* move;
    if (result->kind == kind::MaskTemp) {
      move = Build(compiler_, LANEMASK_MOV, To(result), Lanes{value.words[0] != 0});
    } else if (result->size == 4) {
      move = Build(compiler_, result->IsVectorRegister() ? V_MOV_B32 : S_MOV_B32, To(result), value.low);
    } else if (result->size == 8) {
      const uint64_t number = value.words[0] | uint64_t(value.words[1]) << 32;
      move = Build(compiler_, result->IsVectorRegister() ? V_MOV_B64 : S_MOV_B64, To(result), number);
    } else {
      return false;
    }
    Put(inst, move);
    return true;
  }

  // ---- Choices

  Choice ChoiceOf(const SCInst* inst) const { return inst->id < choices_.size() ? choices_[inst->id] : Choice(); }

  // The source that is one of two numbers, while all others are constants; -1: there is none.
  int32_t FindChosen(const SCInst* inst) const {
    int32_t chosen = -1;
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      const SCInst* def = inst->GetSrcDefInst(i);
      if (!def || !ChoiceOf(def).mask || def->GetDst() != inst->GetSrc(i)) continue;
      if (chosen >= 0 && inst->GetSrc(i) != inst->GetSrc(chosen)) return -1;
      chosen = i;
    }
    return chosen;
  }

  // What it makes of either number. False: that isn't known.
  bool EvaluateWays(const SCInst* inst, int32_t chosen, SCValue (&results)[2]) const {
    const SCOperand* value = inst->GetSrc(chosen);
    for (uint32_t way : {0, 1}) {
      const OneWay known(&facts_, value, ChoiceOf(value->def).numbers[way]);
      if (inst->row().srcType == SCTypeFloat || !EvaluateConstant(inst, &results[way], &known)) return false;
    }
    return true;
  }

  void NoteChoice(const SCInst* inst) {
    if (inst->opcode == V_CNDMASK_B32) {
      const Value clear = facts_.RangeOf(inst, 0), set = facts_.RangeOf(inst, 1);
      SCOperand* mask = inst->GetSrc(2);
      if (clear.state == Value::Constant && set.state == Value::Constant && mask->kind == kind::MaskTemp && mask->def)
        choices_[inst->id] = {mask, {clear.low, set.low}};
      return;
    }
    const int32_t chosen = inst->GetNumDsts() == 1 ? FindChosen(inst) : -1;
    SCValue results[2];
    if (chosen < 0 || !EvaluateWays(inst, chosen, results)) return;
    choices_[inst->id] = {ChoiceOf(inst->GetSrcDefInst(chosen)).mask,
                          {uint32_t(results[0].bits), uint32_t(results[1].bits)}};
  }

  // Readers of a compare that only asks for a mask read that one.
  void ReadChoice(SCInst* compare) {
    const int32_t chosen = FindChosen(compare);
    SCValue results[2];
    if (chosen < 0 || !EvaluateWays(compare, chosen, results) || results[0].cond == results[1].cond) return;
    SCOperand *mask = ChoiceOf(compare->GetSrcDefInst(chosen)).mask, *own = compare->GetDst();
    const WhileLoop* loop = mask->def->block->GetInnermostLoop();
    if (DependsOnActiveLanes(compare) || (loop && !compare->block->IsInRegion(loop))) return;
    for (uint32_t i = 0; i < own->uses.size();) {
      const SCUse use = own->uses[i];
      const bool isBranch = use.inst->opcode == IF_TRUE || use.inst->opcode == IF_FALSE;
      if (results[0].cond && !isBranch) {
        ++i;
        continue;
      }
      if (results[0].cond) use.inst->SetOpcode(use.inst->opcode == IF_TRUE ? IF_FALSE : IF_TRUE);
      use.inst->ReplaceSrcOperand(use.srcIndex, mask);
      compiler_->isClean = false;
    }
  }

  // ---- Numbers

  // Which source is the result already; -1: none.
  int32_t SourceThatStays(const SCInst* inst) const {
    if (inst->GetSrcCount() < 2) return -1;
    if (inst->opcode == V_CNDMASK_B32) {
      uint32_t words[4];
      const SCOperand* mask = inst->GetSrc(2);
      if (IsSameSource(inst, 0, inst, 1)) return 0;
      if (MaskOf(inst, 2) != Unknown) return MaskOf(inst, 2) == Set;
      if (mask->IsImm()) words[0] = mask->immLow;
      else if (!facts_.GetValue(mask, words)) return -1;
      return words[0] != 0;
    }
    if (IsSameSource(inst, 0, inst, 1)) switch (inst->opcode) {
        case V_AND_B32: case S_AND_B32: case V_OR_B32: case S_OR_B32: case V_MIN_U32: case S_MIN_U32: case V_MAX_U32:
        case S_MAX_U32: case V_MIN_I32: case S_MIN_I32: case V_MAX_I32: case S_MAX_I32: return 0;
      }
    const Value a = facts_.RangeOf(inst, 0), b = facts_.RangeOf(inst, 1);
    if (inst->opcode == S_CMPSEL_I32_B32 || inst->opcode == S_CMPSEL_U32_B32) {
      const int32_t holds = SCValueFacts::Decide(inst->GetCondition(), inst->opcode == S_CMPSEL_I32_B32, a, b);
      return holds < 0 ? -1 : holds ? 2 : 3;
    }
    auto isNumber = [](const Value& v, uint32_t number) { return v.state == Value::Constant && v.low == number; };
    switch (inst->opcode) {
      case V_ADD_U32: case V_ADD_I32: case V_ADD_CO_U32: case S_ADD_U32: case S_ADD_I32:
      case V_OR_B32: case S_OR_B32: case V_XOR_B32: case S_XOR_B32: case V_ADD_U16: case V_ADD_I16: case V_MAX_U16:
        return isNumber(b, 0) ? 0 : isNumber(a, 0) ? 1 : -1;
      case V_SUB_U32: case V_SUB_I32: case V_SUB_CO_U32: case S_SUB_U32: case S_SUB_I32:
      case V_SUB_U16: case V_SUB_I16:
        return isNumber(b, 0) ? 0 : -1;
      case V_LSHL_B32: case S_LSHL_B32: case V_LSHR_B32: case S_LSHR_B32: case V_ASHR_I32: case S_ASHR_I32:
      case V_LSHL_B16: case V_LSHR_B16: case V_ASHR_I16:
        return isNumber(b, 0) || isNumber(a, 0) ? 0 : -1;
      case V_MUL_LO_U32: case V_MUL_LO_I32: case S_MUL_I32: case V_MUL_LO_U16: case V_MUL_LO_I16:
        return isNumber(b, 1) || isNumber(a, 0) ? 0 : isNumber(a, 1) || isNumber(b, 0) ? 1 : -1;
      case V_AND_B32: case S_AND_B32:
        if (b.state == Value::Constant && !(BitsUpTo(a.high) & ~b.low)) return 0;
        return a.state == Value::Constant && !(BitsUpTo(b.high) & ~a.low) ? 1 : -1;
      case V_MIN_I32: case S_MIN_I32:
        if (a.high > kTop || b.high > kTop) return -1;
        [[fallthrough]];
      case V_MIN_U32: case S_MIN_U32: return a.high <= b.low ? 0 : b.high <= a.low ? 1 : -1;
      case V_MAX_I32: case S_MAX_I32:
        if (a.high > kTop || b.high > kTop) return -1;
        [[fallthrough]];
      case V_MAX_U32: case S_MAX_U32: return a.low >= b.high ? 0 : b.low >= a.high ? 1 : -1;
      case V_BFE_U32: {
        const Value width = inst->GetSrcCount() > 2 ? facts_.RangeOf(inst, 2) : Value::Any();
        return isNumber(b, 0) && width.state == Value::Constant && width.low < 32 && !(a.high >> width.low) ? 0 : -1;
      }
    }
    return -1;
  }

  void ReplaceByMove(SCInst* inst, uint32_t i) {
    const SCSource& source = inst->src(i);
    const bool toVector = inst->GetDst()->IsVectorRegister();
    if ((source.size != 4 && source.size != 2) || inst->GetSrcNeg(i) || inst->GetSrcAbs(i)) return;
    if (!toVector && !source.opnd->IsImm() && !source.opnd->IsScalarRegister()) return;
    SCInst* move = Build(compiler_, toVector ? V_MOV_B32 : S_MOV_B32, To(inst), SrcOf(inst, i));
    if (inst->GetSrcSizeLimit(i) == 2) {                     // the upper half of the result is clear
      if (source.opnd->IsImm()) move->SetSrcImm(0, source.opnd->immLow & 0xFFFF);
      else move->SetSrcSize(0, 2);
    }
    Put(inst, move);
  }

  // Behind a loop, a vector holds what each lane had when it left; a scalar that it was computed from doesn't.
  static bool IsInLoopOf(const SCInst* def, const SCInst* reader) {
    const WhileLoop* loop = def->block->GetInnermostLoop();
    return !loop || reader->block->IsInRegion(loop);
  }

  // a + (0 - b)
  bool SubtractInstead(SCInst* inst) {
    if (inst->opcode != V_ADD_U32 && inst->opcode != V_ADD_I32) return false;
    for (uint32_t i : {0, 1}) {
      const SCInst* difference = inst->GetSrcDefInst(i);
      if (!difference || (difference->opcode != V_SUB_U32 && difference->opcode != V_SUB_I32)) continue;
      const SCSource& source = inst->src(i);
      if (source.size != 4 || difference->AsVectorAlu()->clamp || difference->dstWidth != 4) continue;
      if (!IsInLoopOf(difference, inst)) continue;
      const Value zero = facts_.RangeOf(difference, 0);
      if (zero.state != Value::Constant || zero.low || difference->src(1).size != 4) continue;
      Put(inst, Build(compiler_, difference->opcode, To(inst), SrcOf(inst, 1 - i), SrcOf(difference, 1)));
      return true;
    }
    return false;
  }

  // A factor is 0 or 1, both are known, or there is nothing to add.
  bool SimplifyMultiplyAdd(SCInst* inst) {
    const bool isSigned = inst->opcode == V_MAD_I32_I24;
    if (inst->opcode == V_MAD_F32 || inst->opcode == V_FMA_F32) return AddProductOfOne(inst);
    if ((!isSigned && inst->opcode != V_MAD_U32_U24) || inst->ModifiesSources()) return false;
    const uint32_t sum = isSigned ? V_ADD_I32 : V_ADD_U32;
    const auto cut = [isSigned](uint32_t x) { return isSigned ? uint32_t(int32_t(x << 8) >> 8) : x & 0xFFFFFF; };
    uint32_t factors[2];
    bool isKnown[2];
    for (uint32_t i : {0, 1}) {
      const Value factor = facts_.RangeOf(inst, i);
      isKnown[i] = factor.state == Value::Constant;
      factors[i] = cut(factor.low);
      if (isKnown[i] && !factors[i]) return ReplaceByMove(inst, 2), true;
    }
    const Value added = facts_.RangeOf(inst, 2);
    if (added.state == Value::Constant && !added.low) {
      Put(inst, Build(compiler_, isSigned ? V_MUL_I32_I24 : V_MUL_U32_U24, To(inst), SrcOf(inst, 0), SrcOf(inst, 1)));
      return true;
    }
    if (isKnown[0] && isKnown[1]) {
      Put(inst, Build(compiler_, sum, To(inst), factors[0] * factors[1], SrcOf(inst, 2)));
      return true;
    }
    for (uint32_t i : {0, 1}) {
      if (!isKnown[i] || factors[i] != 1 || inst->src(1 - i).size != 4) continue;
      if (isSigned ? SignedBitsOf(inst, 1 - i) > 24 : facts_.RangeOf(inst, 1 - i).high >> 24) continue;
      Put(inst, Build(compiler_, sum, To(inst), SrcOf(inst, 1 - i), SrcOf(inst, 2)));
      return true;
    }
    return false;
  }

  // x * 1.0 + y is x + y to the last bit, where both forms treat denormals alike.
  bool AddProductOfOne(SCInst* inst) {
    const SCInstVectorAlu* alu = inst->AsVectorAlu();
    if (inst->opcode == V_MAD_F32 &&
        (alu->denormMode != DenormFlushAll || compiler_->IsSwitchOn(Switch::KeepF32Denorms)))
      return false;
    for (uint32_t i : {0, 1}) {
      const SCOperand* one = inst->GetSrc(i);
      if (!one->IsImm() || (one->immLow & kTop) != 0x3F800000) continue;
      const bool negates = bool(one->immLow >> 31 && !inst->GetSrcAbs(i)) != bool(inst->GetSrcNeg(i));
      SCInst* sum = Build(compiler_, V_ADD_F32, To(inst), SrcOf(inst, 1 - i), SrcOf(inst, 2));
      SCInstVectorAlu* to = sum->AsVectorAlu();
      to->denormMode = alu->denormMode, to->roundMode = alu->roundMode, to->precise = alu->precise;
      if (negates) sum->SetSrcNeg(0, !sum->GetSrcNeg(0));
      Put(inst, sum);
      return true;
    }
    return false;
  }

  // So many bits hold the source as a signed number; 32: nothing is known.
  uint32_t SignedBitsOf(const SCInst* inst, uint32_t i, uint32_t depth = 0) const {
    constexpr uint32_t kAll = 32, kDeepest = 4;
    const auto bitsOf = [](uint32_t number) { return number ? 33 - __builtin_clz(number) : 1; };
    const SCSource& source = inst->src(i);
    const Value range = facts_.RangeOf(inst, i);
    if (range.high <= kTop) return bitsOf(range.high);
    if (range.low > kTop) return bitsOf(~range.low);
    if (!source.opnd || inst->GetSrcNeg(i) || inst->GetSrcAbs(i)) return kAll;
    if (source.size < 4) return inst->GetSrcExtend(i) == 2 ? 8 * source.size : kAll;
    const SCInst* def = source.opnd->def;
    if (!def || source.subloc || source.opnd != def->GetDst() || source.opnd->size != 4 || depth == kDeepest)
      return kAll;
    if (def->opcode == BUFFER_LOAD_SBYTE) return 8;
    if (def->opcode == BUFFER_LOAD_SSHORT) return 16;
    if (!def->IsAlu() || def->dstWidth != 4 || def->ModifiesResult()) return kAll;
    const auto own = [&](uint32_t s) { return SignedBitsOf(def, s, depth + 1); };
    switch (def->opcode) {
      case V_MOV_B32: case S_MOV_B32: case V_READFIRSTLANE_B32: return own(0);
      case V_ADD_U32:
      case V_ADD_I32:
      case V_SUB_U32:
      case V_SUB_I32: return std::min(kAll, std::max(own(0), own(1)) + 1);
      case V_MIN_I32: case V_MAX_I32: case V_AND_B32: case V_OR_B32: case V_XOR_B32: case V_CNDMASK_B32:
        return std::max(own(0), own(1));
      case V_ASHR_I32: case S_ASHR_I32: {
        const Value amount = facts_.RangeOf(def, 1);
        return amount.high > 31 ? kAll : uint32_t(std::max<int32_t>(own(0) - amount.low, 1));
      }
      case S_BFE_I32: {                          // source 1 holds the place and, from bit 16 on, the width
        const Value field = facts_.RangeOf(def, 1);
        return field.state == Value::Constant ? std::clamp(field.low >> 16 & 0x7F, 1u, kAll) : kAll;
      }
      case V_BFE_I32: {
        const Value width = facts_.RangeOf(def, 2);
        return width.high > 31 ? kAll : std::max(width.high, 1u);
      }
    }
    return kAll;
  }

  // A product of 24-bit factors takes a quarter of the time.
  bool NarrowMultiply(SCInst* inst) {
    const bool isHigh = inst->opcode == V_MUL_HI_U32 || inst->opcode == V_MUL_HI_I32;
    if (!isHigh && inst->opcode != V_MUL_LO_U32 && inst->opcode != V_MUL_LO_I32) return false;
    const uint32_t highest = facts_.RangeOf(inst, 0).high | facts_.RangeOf(inst, 1).high;
    uint32_t opcode = isHigh ? V_MUL_HI_U32_U24 : V_MUL_U32_U24;
    if (highest >> 24) {
      if (inst->opcode == V_MUL_HI_U32 || SignedBitsOf(inst, 0) > 24 || SignedBitsOf(inst, 1) > 24) return false;
      opcode = isHigh ? V_MUL_HI_I32_I24 : V_MUL_I32_I24;
    } else if (!isHigh && !(highest >> 16) && compiler_->targetInfo->IsOpcodeAvailable(V_MUL_U32_U16)) {
      opcode = V_MUL_U32_U16;
    }
    Put(inst, Build(compiler_, opcode, To(inst), SrcOf(inst, 0), SrcOf(inst, 1)));
    return true;
  }

  // (x + 3) << 2 becomes (x << 2) + 12: neighbours share the shift, and accesses take the constant.
  void DistributeOverSum(SCInst* inst) {
    const bool shifts = inst->opcode == V_LSHL_B32;
    if ((!shifts && inst->opcode != V_MUL_LO_U32 && inst->opcode != V_MUL_LO_I32) || inst->ModifiesSources()) return;
    const bool second = shifts || inst->GetSrc(1)->IsImm();
    const SCInst* sum = inst->GetSrcDefInst(!second);
    const SCOperand* amount = inst->GetSrc(second);
    if (!amount->IsImm() || (shifts && amount->immLow > 31)) return;
    if (!sum || (sum->opcode != V_ADD_U32 && sum->opcode != V_ADD_I32) || sum->dstWidth != 4) return;
    if (sum->ModifiesResult() || sum->ModifiesSources() || sum->GetDst()->uses.size() != 1) return;
    if (!IsInLoopOf(sum, inst)) return;
    const bool isFirst = sum->GetSrc(0)->IsImm();
    if (!isFirst && !sum->GetSrc(1)->IsImm()) return;
    const uint32_t factor = amount->immLow, added = sum->GetSrc(!isFirst)->immLow;
    SCInst* own = Build(compiler_, inst->opcode, VectorTemp(), SrcOf(sum, isFirst), factor);
    own->origin = inst->origin;
    inst->block->InsertBefore(inst, own);
    Put(inst, Build(compiler_, V_ADD_U32, To(inst), own, shifts ? added << factor : added * factor));
  }

  void Put(SCInst* inst, SCInst* instead) {
    facts_.SetValue(instead, Value(facts_.ValueOf(inst)));
    instead->origin = inst->origin;
    if (inst->IsPhi()) inst->block->InsertAfterPhisAndMarkers(instead);
    else inst->block->InsertAfter(inst, instead);
    inst->Remove();
    compiler_->isClean = false;
  }

  SCCFG* cfg_;
  Compiler* compiler_;
  SCValueFacts facts_;
  Vector<uint32_t> path_;                        // by block from the root: how many of these the blocks above have made
  Vector<Before> before_;
  Vector<Choice> choices_;                       // by instruction
  Vector<Mask> masks_;                           // likewise, where the walk is
};

}  // namespace

void NumberValues(Compiler* compiler) { Simplifier(compiler->cfg).Run(); }

}  // namespace sc
