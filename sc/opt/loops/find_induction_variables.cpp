// Finds loops whose rounds can be counted while compiling, by stepping through them.
//
//     v9 = PHI 0, v13          The test reads v9, v9 begins with a constant and is computed from itself. So these
//     p0 = V_CMP_I32 v9, 8     three instructions are all that decides, and the compiler runs them, round by round, as
//     v13 = V_ADD_I32 v9, 1    the chip would: whatever steps, shifts, masks and widths the program counts by.
//
// A counter may also begin with any number that the loop leaves as it is, such as a pointer, if it ends at that number
// and a constant. For the compiler it then begins at 0.
//
// That takes a share of the program's budget, so that the time is in proportion to its size.
#include "sc/eval/constant_evaluator.h"
#include "sc/opt/loops/loops.h"
#include "sc/opt/loops/passes.h"
#include "sc/target/shader_interface.h"

namespace sc {
namespace {

constexpr int32_t kMostRounds = 4096;

// The instructions that decide whether a loop goes on.
class Test : public SCKnownValues {
 public:
  Test(const SCIDVLoopAttr& attr, Arena* arena)
      : attr_(attr), header_(attr.loop->entry), back_(header_->GetPredIndex(attr.loop->latch)), steps_(arena) {}

  // All of them, or false: they read something else than constants and counters. If that is a word of a constant
  // buffer, the client is told: where it knows the word, the next compile can count.
  bool Collect() {
    const SCInst* branch = attr_.exitBranch;
    for (uint32_t i = 0; i < branch->GetSrcCount(); ++i)
      if (!Need(branch->src(i), branch->GetSrcCount() > 1 ? Compared : Computed, 0)) return false;
    if (bound_.opnd) {
      AskForBound();
      return false;
    }
    if (!ComparesAlike(branch)) return false;
    for (const Step& step : steps_) {
      if (step.inst->IsPhi() ? IsFromOrigin(step.inst->GetSrc(back_)) != step.isFromOrigin : !ComparesAlike(step.inst))
        return false;
    }
    return true;
  }

  // -1: too many rounds, or something that isn't known.
  int32_t CountRounds(uint32_t* budget) {
    for (int32_t round = 0; round < kMostRounds; ++round) {
      if (*budget < steps_.size()) return -1;
      *budget -= steps_.size();
      bool leaves;
      for (Step& step : steps_)
        if (!step.inst->IsPhi() || !round)
          if (!Run(step)) return -1;
      if (!Leaves(&leaves)) return -1;
      if (leaves) return round;
      for (Step& step : steps_)
        if (step.inst->IsPhi() && !ReadWords(step.inst, back_, step.next)) return -1;
      for (Step& step : steps_)
        if (step.inst->IsPhi()) memcpy(step.words, step.next, sizeof step.words);
    }
    return -1;
  }

  bool GetValue(const SCOperand* value, uint32_t (&words)[4]) const override {
    memset(words, 0, sizeof words);
    const Step* step = StepOf(value->def);
    if (step) memcpy(words, step->words, sizeof words);
    return step || value == origin_;
  }

 private:
  static constexpr uint32_t kMostSteps = 24, kMostDepth = 16;

  struct Step {
    const SCInst* inst;
    bool isFromOrigin;
    uint32_t words[4];  // of its result in this round
    uint32_t next[4];   // of a phi: in the next one
  };

  void AskForBound() const {
    const SCInst *load = bound_.opnd->def, *buffer = load->GetSrcDefInst(0);
    if (!buffer) return;
    const SCInstInternalOp0* input = buffer->As<SCInstInternalOp0>();
    uint32_t id;
    if (input && input->markerKind == ConstBufferCode) id = input->markerValue;
    else if (buffer->opcode == op::S_LOAD_DWORD && buffer->GetSrc(1)->IsImm()) id = buffer->GetSrc(1)->immLow / 16;
    else return;
    Compiler* compiler = load->compiler();
    const uint32_t byte = load->GetSrc(1)->immLow + bound_.subloc;
    if (id != compiler->description()->constantsBufferId)
      compiler->AddStageUserDataRequest(id, byte / 16, byte % 16 / 4, 0);
  }

  enum Use { Compared, Added, Computed };  // of a value: by what asks for it

  // What computes the value comes first; a counter's own sources follow it.
  bool Need(const SCSource& source, Use use, uint32_t depth) {
    const SCOperand* value = source.opnd;
    if (!value) return false;
    if (value->IsConstant()) return value->IsImm();
    const SCInst* inst = value->def;
    if (!inst || !GivesOnly(inst, value) || value->size > 16) return false;
    if (Has(inst) || value == origin_) return true;
    if (steps_.size() == kMostSteps || depth == kMostDepth) return false;
    if (inst->IsPhi() && inst->block == header_) {
      if (!Need(inst->src(1 - back_), use == Compared ? Added : use, depth + 1)) return false;
      steps_.PushBack({inst, IsFromOrigin(inst->GetSrc(1 - back_)), {}, {}});
      return Need(inst->src(back_), use == Compared ? Added : use, depth + 1);
    }
    const uint32_t before = steps_.size();
    const SCOperand* const origin = origin_;
    const SCSource bound = bound_;
    if (NeedSources(inst, use, depth)) return true;
    if (source.subloc % 4 || source.size != 4) return false;
    steps_.Resize(before), origin_ = origin, bound_ = bound;
    if (inst->opcode == op::S_BUFFER_LOAD_DWORD && inst->GetSrc(1)->IsImm() && use == Compared && !bound_.opnd) {
      bound_ = source;
      return true;
    }
    if (inst->block->IsInRegion(attr_.loop) || value->size != 4) return false;
    if (use == Computed || origin_) return false;
    origin_ = value;
    return true;
  }
  bool NeedSources(const SCInst* inst, Use use, uint32_t depth) {
    if (!inst->IsAluOrCopy()) return false;
    if (inst->IsCompare()) use = Compared;
    else if (!IsSum(inst)) use = Computed;
    else if (use == Compared && inst->GetSrcCount() > 1) use = Added;
    bool isFromOrigin = false;
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      if (!Need(inst->src(i), use, depth + 1)) return false;
      isFromOrigin |= IsFromOrigin(inst->GetSrc(i));
    }
    // A counter among the sources may have come here, too.
    if (!Has(inst)) steps_.PushBack({inst, isFromOrigin && !inst->IsCompare(), {}, {}});
    return true;
  }
  bool Has(const SCInst* inst) const { return StepOf(inst); }
  const Step* StepOf(const SCInst* inst) const {
    for (const Step& step : steps_)
      if (step.inst == inst) return &step;
    return nullptr;
  }

  // ---- Numbers that count from the origin

  static bool IsSum(const SCInst* inst) {
    switch (inst->opcode) {
      case op::V_ADD_U32:
      case op::V_ADD_I32:
      case op::S_ADD_U32:
      case op::S_ADD_I32:
      case op::V_MOV_B32:
      case op::S_MOV_B32: return !inst->ModifiesResult() && !inst->ModifiesSources() && inst->dstWidth == 4;
    }
    return false;
  }
  bool IsFromOrigin(const SCOperand* value) const {
    if (!value || value->IsConstant()) return false;
    const Step* step = StepOf(value->def);
    return value == origin_ || (step && step->isFromOrigin);
  }
  // Two such numbers are equal wherever the origin is; no more is known of them, and nothing of their sum.
  bool ComparesAlike(const SCInst* inst) const {
    uint32_t count = 0;
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) count += IsFromOrigin(inst->GetSrc(i));
    if (!inst->IsCompare() && !inst->IsControlFlow()) return count <= IsSum(inst);
    return !count || (count == 2 && (inst->GetCondition() == CondEqual || inst->GetCondition() == CondNotEqual));
  }

  bool ReadWords(const SCInst* inst, uint32_t i, uint32_t (&words)[4]) const {
    const SCSource& source = inst->src(i);
    uint32_t all[4] = {source.opnd->immLow, source.opnd->immHigh};
    if (source.subloc % 4 || source.size % 4 || source.subloc + source.size > 16) return false;
    if (!source.opnd->IsImm() && !GetValue(source.opnd, all)) return false;
    memset(words, 0, sizeof words);
    memcpy(words, all + source.subloc / 4, source.size);
    return true;
  }

  bool Run(Step& step) {
    const SCInst* inst = step.inst;
    if (inst->IsPhi()) return ReadWords(inst, 1 - back_, step.words);
    if (inst->opcode == op::MERGE) {
      uint32_t place = 0, part[4];
      memset(step.words, 0, sizeof step.words);
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
        if (!ReadWords(inst, i, part) || place + inst->src(i).size > 16) return false;
        memcpy(step.words + place / 4, part, inst->src(i).size);
        place += inst->src(i).size;
      }
      return true;
    }
    SCValue result;
    if (!EvaluateConstant(inst, &result, this)) return false;
    if (inst->GetDst()->kind == kind::MaskTemp && inst->IsCompare()) result.bits = result.cond ? ~uint64_t(0) : 0;
    step.words[0] = result.bits, step.words[1] = result.bits >> 32;
    return true;
  }

  // How the branch decides.
  bool Leaves(bool* leaves) const {
    const SCInst* branch = attr_.exitBranch;
    uint32_t a[4], b[4] = {};
    if (!ReadWords(branch, 0, a) || (branch->GetSrcCount() > 1 && !ReadWords(branch, 1, b))) return false;
    const uint64_t wide = a[0] | uint64_t(a[1]) << 32;
    bool first;  // successor 0
    switch (branch->opcode) {
      case op::IF_TRUE:
      case op::SIF_TRUE:
      case op::IF_FALSE:
      case op::SIF_FALSE:
        if (wide && ~wide) return false;
        first = bool(wide) == (branch->opcode == op::IF_TRUE || branch->opcode == op::SIF_TRUE);
        break;
      case op::SIF_CMP_U32: first = Holds(a[0], b[0], branch->GetCondition()); break;
      case op::SIF_CMP_I32: first = Holds(int32_t(a[0]), int32_t(b[0]), branch->GetCondition()); break;
      default: return false;
    }
    *leaves = first == !attr_.exitSuccessor;
    return true;
  }

  template <class T>
  static bool Holds(T a, T b, uint32_t condition) {
    switch (condition) {
      case CondEqual: return a == b;
      case CondNotEqual: return a != b;
      case CondGreater: return a > b;
      case CondGreaterEqual: return a >= b;
      case CondLess: return a < b;
      default: return a <= b;
    }
  }

  const SCIDVLoopAttr& attr_;
  SCBlock* header_;
  uint32_t back_;  // which of its ways in comes from the latch
  Vector<Step> steps_;
  const SCOperand* origin_ = nullptr;  // what the counter begins with
  SCSource bound_ = {};                // a word of a constant buffer
};

// The loop's only way out, as the record has it. False: it has others, or parts of a round may be skipped.
bool FindExit(WhileLoop* loop, SCIDVLoopAttr* attr) {
  const SCBlock *header = loop->entry, *latch = loop->latch, *exit = loop->exit;
  if (header->preds.size() != 2 || header->succs.size() != 1 || header->GetBranchInst() || header == latch)
    return false;
  if (latch->preds.size() != 1 || latch->succs.size() != 1 || exit->preds.size() != 1) return false;
  for (const SCInst* inst : header->insts)
    if (!inst->IsPhi() && inst->opcode != op::MERGE) return false;
  const SCBlock *way = exit, *test = exit->preds[0];
  for (; test->succs.size() == 1; way = test, test = test->preds[0])
    if (test->preds.size() != 1 || test->callee) return false;
  const CFRegion* leaving = test->region;
  if (test->succs.size() != 2 || !leaving || !leaving->IsIfWithBreak() || leaving->entry != test) return false;
  if (leaving->parent != loop || !test->GetBranchInst()) return false;
  attr->loop = loop;
  attr->exitBranch = test->GetBranchInst();
  attr->exitSuccessor = test->GetSuccIndex(way);
  return true;
}

// Whether most of a round's work stands behind the test: all but phis and the test itself.
bool TestsFirst(const SCIDVLoopAttr& attr) {
  const SCInst* condition = attr.exitBranch->GetSrcDefInst(0);
  const SCBlock* join = attr.exitBranch->block->region->exit;
  int32_t before = 0, behind = 0;
  for (const SCBlock* block = attr.loop->entry;; block = block->GetNextBlock()) {
    if (block == join) before = behind, behind = 0;
    for (const SCInst* inst : block->insts) behind += !inst->IsPhi() && !inst->IsControlFlow() && inst != condition;
    if (block == attr.loop->latch) return behind > before;
  }
}

// What the blocks of each loop hold, inner loops included. By the number of the loop's header.
struct Sizes {
  int32_t insts, vectorAlu;
};
Vector<Sizes> MeasureLoops(SCCFG* cfg) {
  Vector<Sizes> sizes(cfg->compiler->passArena());
  sizes.Resize(cfg->blockCount);
  Vector<const WhileLoop*> loops(cfg->compiler->passArena());
  for (const SCBlock* block : cfg->blocks) {
    if (block->IsLoopHeader()) loops.PushBack(static_cast<const WhileLoop*>(block->region));
    const WhileLoop* loop = block->GetInnermostLoop();
    if (!loop) continue;
    Sizes& size = sizes[loop->entry->id];
    for (const SCInst* inst : block->insts) ++size.insts, size.vectorAlu += inst->IsVectorAlu();
  }
  while (!loops.empty()) {
    const WhileLoop* loop = loops.PopBack();
    const WhileLoop* around = InnermostLoop(loop->parent);
    if (!around) continue;
    Sizes &outer = sizes[around->entry->id], inner = sizes[loop->entry->id];
    outer.insts += inner.insts, outer.vectorAlu += inner.vectorAlu;
  }
  return sizes;
}

}  // namespace

void FindInductionVariables(Compiler* compiler) {
  SCLoopFacts* facts = new (compiler->factsArena()) SCLoopFacts(compiler->factsArena());
  compiler->EnsureFacts()->loops = facts;
  uint32_t budget = 20000;
  const Vector<Sizes> sizes = MeasureLoops(compiler->cfg);
  for (const Sizes& size : sizes) budget += 4 * size.insts;
  for (SCBlock* block : compiler->cfg->blocks) {
    SCIDVLoopAttr attr = {};
    if (!block->IsLoopHeader() || !FindExit(static_cast<WhileLoop*>(block->region), &attr)) continue;
    Test test(attr, compiler->passArena());
    if (!test.Collect()) continue;
    attr.rounds = test.CountRounds(&budget);
    if (attr.rounds < 0) continue;
    attr.instCount = sizes[block->id].insts;
    attr.vectorAluCount = sizes[block->id].vectorAlu;
    attr.testsFirst = TestsFirst(attr);
    facts->loops.PushBack(new (compiler->factsArena()) SCIDVLoopAttr(attr));
  }
}

}  // namespace sc
