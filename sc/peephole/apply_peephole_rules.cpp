// Applies the rules of rules.txt wherever they save something, until none does.
//
// A first walk through the code tries each instruction as the root of every rule that its opcode has. Of those that
// match, the one that saves most is applied. What it leaves, and whatever reads that, is tried again,
// sweep after sweep.
#include "sc/analysis/uniformity.h"
#include "sc/core/bitset.h"
#include "sc/core/cfg.h"
#include "sc/core/shader_info.h"
#include "sc/peephole/match.h"
#include "sc/peephole/passes.h"
#include "sc/target/target_info.h"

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
        uniformity_(compiler),
        matcher_(compiler, &uniformity_),
        visited_(BitVector::Create(compiler->nextInstId, compiler->passArena())),
        dead_(compiler->passArena()),
        changed_(compiler->passArena()),
        newSources_(compiler->passArena()),
        readers_(compiler->passArena()),
        worklist_(compiler->passArena()),
        retries_(compiler->passArena()) {}

  void Run();

 private:
  void ScalarizeUniformPhis();
  void RunWorklist();
  void TryInstruction(SCInst* inst);
  void Apply(PeepholeMatchContext* match);
  void PropagateNewInst(const PeepholePattern& pattern, SCInst* inst);
  void RemoveDeadInsts();
  void Remove(SCInst* inst);
  void FixScalarPhis();
  void GiveScalarCopies(SCInst* phi);

  Compiler* compiler_;
  SCDivergenceAnalysis uniformity_;
  PeepholeMatcher matcher_;
  PeepholeMatchContext best_, match_;   // of the instruction at hand
  BitVector* visited_;              // by the first walk; it still comes to all others
  Vector<SCInst*> dead_;            // perhaps
  Vector<SCInst*> changed_;
  Vector<SCUse> newSources_;
  Vector<SCUse> readers_;
  InstQueue worklist_;
  InstQueue retries_;               // whose only matches save nothing yet
  uint32_t sweep_ = 0, rewrites_ = 0, maxRewrites_ = 0;
};

void SCPeephole::Run() {
  uniformity_.Compute();
  ScalarizeUniformPhis();
  RunWorklist();
  FixScalarPhis();
}

// Phis that are the same in all lanes become scalar, as far as registers allow, so that rules find scalar values behind
// them. Those that still have vector sources in the end are put right then.
void SCPeephole::ScalarizeUniformPhis() {
  const uint32_t budget = compiler_->targetInfo->GetSgprBudget() / 2;
  for (SCBlock* block : compiler_->cfg->blocks) {
    if (block->IsFuncEntry()) continue;   // the sources of its phis come from calls
    uint32_t bytes = 0;
    for (SCInst* phi : block->insts) {
      if (!phi->IsPhi()) break;
      const SCOperand* result = phi->GetDst();
      if (result->kind != kind::VectorTemp || !uniformity_.IsUniform(phi)) continue;
      bytes += result->size;
      if (bytes > budget) break;
      phi->SetDstRegSized(0, kind::ScalarTemp, compiler_->NewRegister(kind::ScalarTemp), result->size);
    }
  }
}

void SCPeephole::RunWorklist() {
  SCCFG* cfg = compiler_->cfg;
  uint32_t count = 0;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) (void)inst, ++count;
  maxRewrites_ = 4 * count;

  Vector<SCBlock*> order(compiler_->passArena());
  cfg->CountPostOrderBlocks(order);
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
  best_.pattern = nullptr;
  uint32_t definitions = kAnyPeepholeDefinition, constants = 0;
  bool vectors = false;
  if (inst->GetSrcCount() > 8) definitions = ~0u, constants = 8;   // a phi may have thousands
  else for (const SCSource& source : inst->srcs()) {
    if (!source.opnd) continue;
    constants += source.opnd->IsImm();
    vectors |= source.opnd->IsVectorRegister();
    if (const SCInst* definition = source.opnd->GetDefInst()) definitions |= PeepholeDefinitionBit(definition->opcode);
  }
  for (const PeepholeRootRule& rule : FindPeepholePatterns(inst->opcode)) {
    if (!(rule.definitions & definitions) || rule.constants > constants || (rule.scalars && vectors)) continue;
    const PeepholePattern& pattern = kPeepholePatterns[rule.id];
    if (compiler_->onlyRule >= 0 && uint32_t(compiler_->onlyRule) != rule.id) continue;
    if (best_.pattern && matcher_.BenefitOf(pattern) <= best_.benefit) continue;
    if (pattern.phase > sweep_) {
      worklist_.Add(inst);
      continue;
    }
    if (matcher_.Match(&match_, pattern, inst) && (!best_.pattern || match_.benefit > best_.benefit)) best_ = match_;
  }
  if (!best_.pattern) return;
  if (best_.benefit < 0) retries_.Add(inst);
  else Apply(&best_);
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
    uniformity_.UpdateInst(inst);
    worklist_.Add(inst);
    PropagateNewInst(pattern, inst);
  }
  RemoveDeadInsts();
}

// The new instruction reads what its sources copy, and so do its readers. Whatever changed may match now.
void SCPeephole::PropagateNewInst(const PeepholePattern& pattern, SCInst* first) {
  newSources_.PushBack({first, 0});
  while (!newSources_.empty()) {
    const auto [inst, source] = newSources_.PopBack();
    // A phi may have thousands of other sources.
    const uint32_t end = inst == first ? inst->GetSrcCount() : source + 1;
    for (uint32_t i = inst == first ? 0 : source; i < end; ++i) {
      SCInst* definition = inst->GetSrcDefInst(i);
      if (!definition) continue;
      if (pattern.requeue) worklist_.Add(definition);
      if (!inst->PropagateSource(i)) continue;
      dead_.PushBack(definition);
      uniformity_.UpdateSource(inst, i);
    }
    for (uint32_t d = 0; d < inst->GetNumDsts(); ++d) {
      if (!inst->GetDst(d)) continue;
      readers_.Clear();
      for (const SCUse& use : inst->GetDst(d)->uses) readers_.PushBack(use);
      for (const SCUse& use : readers_) {
        if (use.inst->PropagateSource(use.srcIndex)) {
          dead_.PushBack(inst);
          uniformity_.UpdateSource(use.inst, use.srcIndex);
          newSources_.PushBack(use);
        }
        if (sweep_ || use.inst->id >= visited_->bitCount() || visited_->TestBit(use.inst->id)) worklist_.Add(use.inst);
        if (use.inst->opcode == op::MERGE && use.inst->GetDst()->uses.size() == 1)   // rules look through it
          worklist_.Add(use.inst->GetDst()->uses[0].inst);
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

// A scalar phi can't read vectors. Where someone needs it in scalar registers, and other sources are there already, the
// first lane's value is read at the end of the block from which it comes. Else it becomes a vector again.
void SCPeephole::FixScalarPhis() {
  for (SCBlock* block : compiler_->cfg->blocks)
    for (SCInst* phi : block->insts) {
      if (!phi->IsPhi()) break;
      changed_.PushBack(phi);
    }
  while (!changed_.empty()) {
    SCInst* phi = changed_.PopBack();
    if (phi->GetDst()->kind != kind::ScalarTemp) continue;
    const auto isVector = [phi](uint32_t i) { return phi->GetSrc(i) && phi->GetSrc(i)->IsVectorRegister(); };
    uint32_t vectors = 0;
    for (uint32_t i = 0; i < phi->GetSrcCount(); ++i) vectors += isVector(i);
    if (!vectors) continue;
    bool hasScalarReader = false;
    for (const SCUse& use : phi->GetDst()->uses) hasScalarReader |= use.inst->IsScalar() && !use.inst->IsPhi();
    if (hasScalarReader && vectors < phi->GetSrcCount()) {
      for (uint32_t i = 0; i < phi->GetSrcCount(); ++i) {
        SCBlock* from = phi->block->GetPredecessor(i);
        if (isVector(i)) compiler_->cfg->MaterializeScalar(phi, i, from, from->GetBranchInst());
      }
      continue;
    }
    const uint32_t size = phi->GetDst()->size;
    phi->SetDstRegSized(0, kind::VectorTemp, compiler_->NewRegister(kind::VectorTemp), size);
    for (const SCUse& use : phi->GetDst()->uses)
      if (use.inst->IsPhi()) changed_.PushBack(use.inst);
    if (hasScalarReader) GiveScalarCopies(phi);
  }
}

// Scalar instructions that read the phi get the first lane's value, from one copy of each part that is read.
void SCPeephole::GiveScalarCopies(SCInst* phi) {
  SCInst* behind = phi;
  while (behind && behind->IsPhiOrMarker()) behind = behind->GetNextInst();
  readers_.Clear();
  for (const SCUse& use : phi->GetDst()->uses)
    if (use.inst->IsScalar() && !use.inst->IsPhi()) readers_.PushBack(use);
  SCInst* copies[16] = {};
  for (const SCUse& use : readers_) {
    const SCSource source = use.inst->src(use.srcIndex);
    const uint32_t dword = source.subloc / 4;
    SCInst*& copy = copies[dword % 16];
    if (copy && copy->GetDst()->size >= source.size) use.inst->SetSrcFull(use.srcIndex, copy->GetDst(), 0, source.size);
    else copy = compiler_->cfg->MaterializeScalar(use.inst, use.srcIndex, phi->block, behind);
  }
}

}  // namespace

void ApplyPeepholeRules(Compiler* compiler) {
  SCPeephole(compiler).Run();
}

}  // namespace sc
