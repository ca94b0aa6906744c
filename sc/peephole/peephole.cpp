// Applies the rules of rules.txt wherever they save something, until none does.
//
// A first walk through the code tries each instruction as the root of every rule that its opcode has. Of those that
// match, the one that saves most is applied. What it leaves, and whatever reads that, is tried again, sweep after sweep.
#include "sc/core/bitset.h"
#include "sc/core/cfg.h"
#include "sc/core/shader_info.h"
#include "sc/peephole/match.h"
#include "sc/peephole/passes.h"

namespace sc {
namespace {

// First in, first out.
class InstQueue {
 public:
  explicit InstQueue(Arena* arena) : insts_(arena) {}
  uint32_t size() const { return insts_.size() - first_; }
  void Add(SCInst* inst) { insts_.PushBack(inst); }
  SCInst* Take() {
    SCInst* inst = insts_[first_++];
    if (first_ == insts_.size()) Clear();
    return inst;
  }
  void Clear() { first_ = 0, insts_.Clear(); }

 private:
  Vector<SCInst*> insts_;
  uint32_t first_ = 0;
};

class SCPeephole {
 public:
  explicit SCPeephole(Compiler* compiler)
      : compiler_(compiler),
        matcher_(compiler, nullptr),
        visited_(BitVector::Create(compiler->nextInstId, compiler->passArena())),
        dead_(compiler->passArena()),
        changed_(compiler->passArena()),
        readers_(compiler->passArena()),
        worklist_(compiler->passArena()),
        retries_(compiler->passArena()) {}

  void Run();

 private:
  void TryInstruction(SCInst* inst);
  void Apply(PeepholeMatchContext* match);
  void PropagateNewInst(const PeepholePattern& pattern, SCInst* inst);
  void RemoveDeadInsts();
  void Remove(SCInst* inst);

  Compiler* compiler_;
  PeepholeMatcher matcher_;
  BitVector* visited_;              // by the first walk; it still comes to all others
  Vector<SCInst*> dead_;            // perhaps
  Vector<SCInst*> changed_;
  Vector<SCUse> readers_;
  InstQueue worklist_;
  InstQueue retries_;               // whose only matches save nothing yet
  uint32_t sweep_ = 0, rewrites_ = 0, maxRewrites_ = 0;
};

void SCPeephole::Run() {
  SCCFG* cfg = compiler_->cfg;
  uint32_t count = 0;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) (void)inst, ++count;
  maxRewrites_ = 4 * count;

  Vector<SCBlock*> order(compiler_->passArena());
  cfg->CountPostOrderBlocks(false, order, false);
  for (uint32_t i = order.size(); i--;)
    for (SCInst *inst = order[i]->GetFirstInst(), *next; inst; inst = next) {
      visited_->SetBit(inst->id);
      if (inst->IsLive()) TryInstruction(inst);
      next = inst->GetNextInst();   // a removed one still knows it
    }

  while (worklist_.size() && rewrites_ < maxRewrites_) {
    ++sweep_;
    const uint32_t count = worklist_.size();
    for (uint32_t n = retries_.size(); n--;)
      if (SCInst* inst = retries_.Take(); inst->IsLive()) TryInstruction(inst);
    retries_.Clear();
    for (uint32_t n = count; n-- && worklist_.size();)
      if (SCInst* inst = worklist_.Take(); inst->IsLive()) TryInstruction(inst);
  }
}

void SCPeephole::TryInstruction(SCInst* inst) {
  if (rewrites_ >= maxRewrites_) return;
  PeepholeMatchContext best, match;
  for (uint32_t id : FindPeepholePatterns(inst->opcode)) {
    const PeepholePattern& pattern = kPeepholePatterns[id];
    if (best.pattern && matcher_.BenefitOf(pattern) <= best.benefit) continue;
    if (pattern.phase > sweep_) {
      worklist_.Add(inst);
      continue;
    }
    if (matcher_.Match(&match, pattern, inst) && (!best.pattern || match.benefit > best.benefit)) best = match;
  }
  if (!best.pattern) return;
  if (best.benefit < 0) retries_.Add(inst);
  else Apply(&best);
}

void SCPeephole::Apply(PeepholeMatchContext* match) {
  const PeepholePattern& pattern = *match->pattern;
  dead_.Clear();
  matcher_.Apply(match);
  ++rewrites_;
  for (uint32_t i = 0; i < pattern.sourceCount; ++i) {
    SCInst* inst = match->GetMatchedInst(i);
    if (match->IsReplaced(i) && !inst->HasReaders()) Remove(inst);
    else dead_.PushBack(inst);
  }
  for (uint32_t i = 0; i < pattern.targetCount; ++i) {
    SCInst* inst = match->GetReplacementInst(i);
    worklist_.Add(inst);
    PropagateNewInst(pattern, inst);
  }
  RemoveDeadInsts();
}

// The new instruction reads what its sources copy, and so do its readers. Whatever changed may match now.
void SCPeephole::PropagateNewInst(const PeepholePattern& pattern, SCInst* first) {
  changed_.PushBack(first);
  while (!changed_.empty()) {
    SCInst* inst = changed_.PopBack();
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      SCInst* definition = inst->GetSrcDefInst(i);
      if (!definition) continue;
      if (pattern.requeue) worklist_.Add(definition);
      if (inst->PropagateSource(i)) dead_.PushBack(definition);
    }
    for (uint32_t d = 0; d < inst->GetNumDsts(); ++d) {
      if (!inst->GetDst(d)) continue;
      readers_.Clear();
      for (const SCUse& use : inst->GetDst(d)->uses) readers_.PushBack(use);
      for (const SCUse& use : readers_) {
        if (use.inst->PropagateSource(use.srcIndex)) {
          dead_.PushBack(inst);
          changed_.PushBack(use.inst);
        }
        if (sweep_ || use.inst->id >= visited_->bitCount() || visited_->TestBit(use.inst->id)) worklist_.Add(use.inst);
      }
    }
  }
}

void SCPeephole::RemoveDeadInsts() {
  while (!dead_.empty()) {
    SCInst* inst = dead_.PopBack();
    if (!inst->IsLive() || inst->MustStay() || inst->HasReaders()) continue;
    Remove(inst);
  }
}

void SCPeephole::Remove(SCInst* inst) {
  for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
    if (SCInst* definition = inst->GetSrcDefInst(i)) dead_.PushBack(definition);
  inst->Remove();
}

}  // namespace

void ApplyPeepholeRules(Compiler* compiler) {
  SCPeephole(compiler).Run();
}

}  // namespace sc
