// What was computed before isn't computed again.
//
//     d1 = S_LOAD_DWORD table, 32        d1 = S_LOAD_DWORD table, 32
//     … reads d1                         … reads d1
//     d2 = S_LOAD_DWORD table, 32
//     … reads d2                         … reads d1
//
// We walk down the tree of dominators. A table holds what the blocks above compute, and each block takes out in the end
// what it has put in. Readers change at once, so equal sources are the same operands, and one look-up finds what took a
// chain of equal instructions. What the two arms of an if both compute stays in both: neither dominates the other. But
// what both load is loaded in front of the if, with all that its address takes: one wait instead of two.
#include <initializer_list>

#include "sc/core/bitset.h"
#include "sc/core/dominators.h"
#include "sc/core/shader_info.h"
#include "sc/opt/values/passes.h"
#include "sc/opt/values/same_value.h"

namespace sc {
namespace {

class Reuse {
 public:
  explicit Reuse(SCCFG* cfg)
      : cfg_(cfg),
        arena_(cfg->compiler->passArena()),
        keepsVectors_(cfg->compiler->shaderInfo && cfg->compiler->shaderInfo->GetMinVgprStrategyBit(SCSaveKeepVectors)),
        isNamed_(BitVector::Create(cfg->compiler->nextInstId, arena_)),
        newest_(arena_),
        entries_(arena_),
        path_(arena_) {}

  void Run() {
    cfg_->RebuildDominatorsAndLoops();
    NoteNamed();
    uint32_t count = 0, buckets = 64;
    for (const SCBlock* block : cfg_->blocks) count += block->insts.Count();
    while (buckets < count) buckets *= 2;
    newest_.Resize(buckets);
    entries_.PushBack({});                        // 0: none
    for (FuncRegion* function : cfg_->functions)
      WalkDominated(function->entry, [this](SCBlock* block) { Visit(block); }, [this](SCBlock*) { Leave(); });
  }

 private:
  struct Entry {
    SCInst* inst;
    uint32_t hash, next;                          // an older one in the same bucket
  };

  // Definitions that later steps ask for by name.
  void NoteNamed() {
    const SCWellKnownValues& known = cfg_->known;
    auto note = [this](const SCInst* inst) { if (inst && inst->IsLive()) isNamed_->SetBit(inst->id); };
    for (const SCInst* inst : {known.scratchResource, known.scratchOffset, known.ldsSpillAddress, known.flatThreadId})
      note(inst);
    for (const SCInst* inst : known.fromHardware) note(inst);
  }

  void Leave() {
    for (const uint32_t count = path_.PopBack(); entries_.size() > count;) {
      const Entry entry = entries_.PopBack();
      newest_[entry.hash & (newest_.size() - 1)] = entry.next;
    }
  }

  // ---- Loops

  bool IsCarried(const SCInst* phi) const {
    const SCOperand* value = phi->GetDst();
    return (value->kind == kind::VectorTemp || value->kind == kind::ScalarTemp) && !(phi->flags & SCFlagKeep);
  }

  void JoinLoopValues(SCBlock* header) {
    constexpr uint32_t kMostTried = 4;
    for (SCInst *phi = header->GetFirstInst(), *next; phi && phi->IsPhi(); phi = next) {
      next = phi->GetNextInst();
      if (!IsCarried(phi)) continue;
      uint32_t tried = 0;
      for (SCInst* other = phi->GetPrevInst(); other && tried < kMostTried; other = other->GetPrevInst(), ++tried) {
        if (!IsCarried(other) || !IsSameOperation(phi, other) || !IsSameSource(phi, 0, other, 0)) continue;
        left_ = 16;
        bool same = true;
        for (uint32_t i = 1; i < phi->GetSrcCount() && same; ++i) same = StaysSame(phi, i, other, i, phi, other);
        if (!same) continue;
        ReadInstead(phi, other);
        break;
      }
    }
  }

  // Whether two sources are the same if x and y are.
  bool StaysSame(const SCInst* a, uint32_t i, const SCInst* b, uint32_t j, const SCInst* x, const SCInst* y) {
    if (IsSameSource(a, i, b, j)) return true;
    const SCInst *from = a->GetSrcDefInst(i), *to = b->GetSrcDefInst(j);
    if (!from || !to || !left_-- || !IsSameReading(a, i, b, j)) return left_ = 0, false;
    if (a->GetSrcDefDstIndex(i) != b->GetSrcDefDstIndex(j)) return false;
    if (from == x && to == y) return true;
    if (from->opcode != to->opcode || !IsReusable(from) || !IsReusable(to)) return false;
    if (from->block != to->block || !IsSameOperation(from, to)) return false;
    for (uint32_t k = 0; k < from->GetSrcCount(); ++k)
      if (!StaysSame(from, k, to, k, x, y)) return false;
    return true;
  }

  // ---- Loads of both arms

  void JoinLoads(SCBlock* header) {
    constexpr uint32_t kMostPassed = 4096;        // instructions
    constexpr int32_t kMostDwords = 16;           // that wait for their arm
    if (header->succs.size() != 2 || !header->GetBranchInst()) return;
    SCBlock *arm = header->succs[0], *other = header->succs[1];
    for (const SCBlock* block : {arm, other})
      if (block->preds.size() != 1 || !block->extraPreds.empty() || block->flags & SCBlockDerivatives ||
          block->GetInnermostLoop() != header->GetInnermostLoop())
        return;
    if (arm == other || header->flags & SCBlockDerivatives || keepsVectors_) return;
    uint32_t passed = 0;
    int32_t dwords = 0;
    for (SCInst *load = arm->GetFirstInst(), *next; load; load = next) {
      next = load->GetNextInst();
      if (!load->IsMemory() || !IsReusable(load)) continue;
      for (const SCInst* twin : other->insts) {
        if (++passed > kMostPassed) return;
        left_ = 16;
        if (twin->opcode != load->opcode || !ComputesSame(load, twin)) continue;
        dwords += load->GetDst()->Dwords();
        if (dwords > kMostDwords) return;
        Raise(load, header);
        break;
      }
    }
  }

  // Of two instructions in both arms. All that they need and that is computed there, too, could move as well.
  bool ComputesSame(const SCInst* a, const SCInst* b) {
    if (!left_ || !left_-- || !IsReusable(a) || !IsReusable(b) || !IsSameOperation(a, b)) return false;
    if (a->row().setsScc || a->ReadsScc() || a->GetDst()->kind == kind::MaskTemp) return false;
    for (uint32_t i = 0; i < a->GetSrcCount(); ++i) {
      if (IsSameSource(a, i, b, i)) continue;
      const SCInst *from = a->GetSrcDefInst(i), *to = b->GetSrcDefInst(i);
      if (!from || !to || from->block != a->block || to->block != b->block || !IsSameReading(a, i, b, i)) return false;
      if (a->GetSrcDefDstIndex(i) != b->GetSrcDefDstIndex(i) || !ComputesSame(from, to)) return false;
    }
    return true;
  }

  void Raise(SCInst* inst, SCBlock* header) {
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (SCInst* def = inst->GetSrcDefInst(i); def && def->block == inst->block) Raise(def, header);
    inst->TakeOut();
    header->InsertBeforeBranch(inst);
    Take(inst, header);
  }

  // ---- Blocks

  void Take(SCInst* inst, const SCBlock* block) {
    const uint32_t hash = HashOfValue(inst);
    uint32_t& newest = newest_[hash & (newest_.size() - 1)];
    uint32_t i = newest;
    while (i && !(entries_[i].hash == hash && IsSameValue(entries_[i].inst, inst))) i = entries_[i].next;
    // Where the newest one doesn't reach, none does.
    if (i && ReachesBlock(entries_[i].inst, block) && !isNamed_->TestBit(inst->id)) {
      ReadInstead(inst, entries_[i].inst);
    } else {
      entries_.PushBack({inst, hash, newest});
      newest = entries_.size() - 1;
    }
  }

  void Visit(SCBlock* block) {
    path_.PushBack(entries_.size());
    if (block->IsLoopHeader()) JoinLoopValues(block);
    for (SCInst* inst : block->insts) {
      if (!IsReusable(inst) || (keepsVectors_ && inst->IsVectorAlu() && inst->GetDst()->kind == kind::VectorTemp))
        continue;
      Take(inst, block);
    }
    JoinLoads(block);
  }

  void ReadInstead(SCInst* inst, SCInst* earlier) {
    for (uint32_t d = 0; d < inst->GetNumDsts(); ++d)
      while (inst->GetDst(d) && !inst->GetDst(d)->uses.empty()) {
        const SCUse use = inst->GetDst(d)->uses[0];
        use.inst->ReplaceSrcOperand(use.srcIndex, earlier->GetDst(d));
      }
    inst->Remove();
    cfg_->compiler->isClean = false;
  }

  SCCFG* cfg_;
  Arena* arena_;
  const bool keepsVectors_;     // what is computed once more needs no register in between: clients may want that
  BitVector* isNamed_;          // by instruction
  Vector<uint32_t> newest_;     // entry by hash; 0: none
  Vector<Entry> entries_;
  Vector<uint32_t> path_;       // by block from the root: how many entries the blocks above have made
  uint32_t left_ = 0;           // instructions that may still be compared
};

}  // namespace

void ReuseDominatingValues(Compiler* compiler) { Reuse(compiler->cfg).Run(); }

}  // namespace sc
