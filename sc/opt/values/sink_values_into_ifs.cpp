// What only one side of an if in a loop reads is computed there: most rounds may go past it. That isn't so of the side
// on which a loop goes on.
//
//     loop:                              loop:
//       v5 = V_MUL_LO_U32 v4, v2           p0 = V_CMP_U32 v4, 7
//       v6 = V_XOR_B32 v5, v4        →     IF_TRUE p0
//       p0 = V_CMP_U32 v4, 7             then:
//       IF_TRUE p0                         v5 = V_MUL_LO_U32 v4, v2
//     then:                                v6 = V_XOR_B32 v5, v4
//       … v6                               … v6
//
// What goes to the same side goes together, and only if no more registers are needed up to there than before. Lanes
// compute their own values there and no others: what reads those of other lanes stays, and so does what they read.
#include "sc/analysis/movement.h"
#include "sc/opt/values/passes.h"

namespace sc {
namespace {

class SinkIntoIfs {
 public:
  explicit SinkIntoIfs(SCCFG* cfg)
      : cfg_(cfg),
        dominators_(cfg),
        order_(cfg->compiler->passArena()),
        goesTo_(cfg->compiler->passArena()),
        isCounted_(cfg->compiler->passArena()),
        groups_(cfg->compiler->passArena()) {}

  void Run() {
    if (!HasLoops(cfg_)) return;
    cfg_->RebuildDominatorsAndLoops();
    dominators_.Build();
    dominators_.BuildRangeMinimum();
    goesTo_.Resize(cfg_->compiler->nextInstId);
    isCounted_.Resize(cfg_->compiler->nextInstId);
    cfg_->CountPostOrderBlocks(order_);
    for (SCBlock* block : order_)  // readers before definitions
      if (block->GetInnermostLoop()) Sink(block);
  }

 private:
  struct Group {  // of instructions that one side of the branch reads
    SCBlock* to;
    int32_t inputs, results;  // dwords that wait from the branch to there: if they go, and if they stay
  };

  static bool MayMove(const SCInst* inst) {
    const SCOperand* result = inst->GetDst();
    if (!result || result->kind != kind::VectorTemp || result->uses.empty() || !inst->IsAluOrCopy()) return false;
    for (uint32_t i = 1; i < inst->GetNumDsts(); ++i)
      if (inst->GetDst(i) && !inst->GetDst(i)->uses.empty()) return false;
    return !ReachesOtherLanes(inst) && !IsUnique(inst);
  }

  // Where a source is read, if what has been found so far moves.
  SCBlock* PlaceOf(const SCUse& use) const {
    if (use.inst->IsPhi()) return use.inst->block->GetPredecessor(use.srcIndex);
    SCBlock* moved = use.inst->id < goesTo_.size() ? goesTo_[use.inst->id] : nullptr;
    return moved ? moved : use.inst->block;
  }

  // The start of the innermost side on which all readers are, or null.
  SCBlock* SideOf(const SCInst* inst) const {
    SCBlock* common = nullptr;
    for (const SCUse& use : inst->GetDst()->uses) {
      if (ReachesOtherLanes(use.inst)) return nullptr;
      common = dominators_.NearestCommonDominator(common, PlaceOf(use));
      if (!common) return nullptr;
    }
    const WhileLoop* loop = inst->block->GetInnermostLoop();
    for (; common && common != inst->block; common = common->dom.parent) {
      const bool isSide = common->preds.size() == 1 && common->preds[0]->succs.size() > 1 && common != loop->exit &&
                          common->GetInnermostLoop() == loop && !dominators_.IsDfsAncestor(common, loop->latch);
      if (isSide && !(common->flags & SCBlockDerivatives)) return common;
    }
    return nullptr;
  }

  void Sink(SCBlock* block) {
    if (block->flags & SCBlockDerivatives) return;
    groups_.Clear();
    for (SCInst* inst = block->GetLastInst(); inst && !inst->IsPhi(); inst = inst->GetPrevInst())
      if (SCBlock* to = MayMove(inst) ? SideOf(inst) : nullptr) {
        goesTo_[inst->id] = to;
        GroupOf(to);
      }
    if (groups_.empty()) return;
    for (const SCInst* inst : block->insts)
      if (goesTo_[inst->id]) Count(inst, block);
    for (SCInst *inst = block->GetLastInst(), *before; inst && !inst->IsPhi(); inst = before) {
      before = inst->GetPrevInst();
      SCBlock* to = goesTo_[inst->id];
      if (!to) continue;
      const Group& group = GroupOf(to);
      bool goes = group.inputs <= group.results;
      goesTo_[inst->id] = nullptr;
      for (const SCUse& use : inst->GetDst()->uses) goes &= dominators_.IsDfsAncestor(to, PlaceOf(use));
      if (!goes) continue;
      inst->TakeOut();
      to->InsertAfterPhis(inst);
    }
  }

  Group& GroupOf(SCBlock* to) {
    for (Group& group : groups_)
      if (group.to == to) return group;
    groups_.PushBack({to, 0, 0});
    return groups_.back();
  }

  void Count(const SCInst* inst, const SCBlock* block) {
    SCBlock* to = goesTo_[inst->id];
    Group& group = GroupOf(to);
    bool isResult = false;
    for (const SCUse& use : inst->GetDst()->uses) isResult |= use.inst->block != block || use.inst->IsPhi();
    if (isResult) group.results += inst->GetDst()->Dwords();
    for (const SCSource& source : inst->srcs()) {
      const SCInst* definition = source.opnd ? source.opnd->GetDefInst() : nullptr;
      if (!definition || source.opnd->kind != kind::VectorTemp || isCounted_[definition->id] == to) continue;
      if (definition->block == block && goesTo_[definition->id] == to) continue;
      isCounted_[definition->id] = to;
      bool waitsAnyway = !definition->block->IsInRegion(block->GetInnermostLoop());
      for (const SCUse& use : source.opnd->uses) waitsAnyway |= use.inst->block != block || use.inst->IsPhi();
      if (!waitsAnyway) group.inputs += source.opnd->Dwords();
    }
  }

  SCCFG* cfg_;
  SCLoopNest dominators_;
  Vector<SCBlock*> order_;
  Vector<SCBlock*> goesTo_;           // by instruction: of the block at hand
  Vector<const SCBlock*> isCounted_;  // by instruction: among the inputs of that block's group
  Vector<Group> groups_;
};

}  // namespace

void SinkValuesIntoIfs(Compiler* compiler) { SinkIntoIfs(compiler->cfg).Run(); }

}  // namespace sc
