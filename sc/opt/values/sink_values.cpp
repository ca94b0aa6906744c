// Vector values that one later block alone reads are computed there, if fewer registers then wait in between.
//
//     v2:8 = MERGE v0, 1                                  b2: needs them, if it runs at all
//     v3:8 = MERGE v0, 2             →   b2:                  v2:8 = MERGE v0, 1
//     -> b2, b3                                               v3:8 = MERGE v0, 2
//
// The lanes that come there compute their own values only. So what reads those of others keeps them where they are.
//
// With one of the measures against high register use, only loads of images move, with what they alone need.
#include "sc/analysis/movement.h"
#include "sc/core/bitset.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/opt/values/passes.h"

namespace sc {
namespace {

class SCSinkIntoSuccessor {
 public:
  explicit SCSinkIntoSuccessor(SCCFG* cfg)
      : cfg_(cfg),
        arena_(cfg->compiler->passArena()),
        dominators_(cfg),
        sinksImages_(cfg->compiler->shaderInfo->GetMinVgprStrategyBit(SCSaveGroupImages)),
        onlyImages_(sinksImages_ && !cfg->compiler->IsSwitchOn(Switch::SinkValues) &&
                    !cfg->compiler->shaderInfo->GetMinVgprStrategyBit(SCSaveSinkValues)),
        chosen_(arena_),
        isChosen_(BitVector::Create(cfg->compiler->nextInstId, arena_)),
        isCounted_(BitVector::Create(cfg->compiler->nextInstId, arena_)) {}

  void Run() {
    cfg_->RebuildDominatorsAndLoops();
    dominators_.Build();
    for (SCBlock* block : cfg_->blocks) {
      if (block->IsFuncEntry() || block->succs.empty()) continue;
      Vector<SCBlock*> targets(arena_);
      for (SCInst* inst : block->insts) {
        SCBlock* target = Begins(inst) ? TargetOf(inst) : nullptr;
        if (target && targets.IndexOf(target) < 0) targets.PushBack(target);
      }
      for (SCBlock* target : targets) Sink(block, target);
    }
  }

 private:
  bool MayMove(const SCInst* inst) const {
    return inst->GetNumDsts() == 1 && inst->GetDst()->kind == kind::VectorTemp &&
           (inst->IsAluOrCopy() || (sinksImages_ && IsImageLoad(inst))) && !ReachesOtherLanes(inst) &&
           !IsPinned(inst, dominators_);
  }
  // Others don't move for themselves, but with what reads them.
  bool Begins(const SCInst* inst) const { return (!onlyImages_ || inst->IsImage()) && MayMove(inst); }
  // Of an image that nobody writes, from a place that doesn't depend on other lanes.
  static bool IsImageLoad(const SCInst* inst) {
    for (const SCSource& source : inst->srcs())
      if (!source.opnd || source.opnd->IsSpecialRegKind()) return false;
    switch (inst->opcode) {
      case op::IMAGE_LOAD:
      case op::IMAGE_LOAD_MIP:
      case op::IMAGE_SAMPLE_L:
      case op::IMAGE_SAMPLE_LZ: return true;
    }
    return false;
  }

  // The only block that reads it, if it can be computed there.
  SCBlock* TargetOf(const SCInst* inst) const {
    SCBlock* target = nullptr;
    for (const SCUse& use : inst->GetDst()->uses) {
      if (target && use.inst->block != target) return nullptr;
      if (use.inst->IsPhi() || ReachesOtherLanes(use.inst)) return nullptr;
      target = use.inst->block;
    }
    if (!target || target == inst->block || target->IsFuncExit() || target->preds.size() > 1) return nullptr;
    // Where lanes choose among images, each round of a loop loads for some of them. Behind it only the last one counts.
    if (inst->IsImage() && target->GetInnermostLoop() != inst->block->GetInnermostLoop()) return nullptr;
    return target->GetLoopValue() > inst->block->GetLoopValue() ? nullptr : target;
  }


  void Choose(SCInst* inst) {
    isChosen_->SetBit(inst->id);
    chosen_.PushBack(inst);
  }

  void Sink(SCBlock* block, SCBlock* target) {
    chosen_.Clear();
    for (SCInst* inst : block->insts)
      if (Begins(inst) && TargetOf(inst) == target) Choose(inst);
    int32_t results = 0, inputs = 0;
    for (uint32_t i = 0; i < chosen_.size(); ++i) {  // grows
      SCInst* inst = chosen_[i];
      for (uint32_t s = 0; s < inst->GetSrcCount(); ++s) {
        SCInst* def = inst->GetSrcDefInst(s);
        if (!def || def->block != block || isChosen_->TestBit(def->id) || !MayMove(def)) continue;
        bool isPrivate = true;
        for (const SCUse& use : def->GetDst()->uses)
          isPrivate &= !ReachesOtherLanes(use.inst) && !use.inst->IsPhi() &&
                       (use.inst->block == target || isChosen_->TestBit(use.inst->id));
        if (isPrivate) Choose(def);
      }
    }
    Vector<SCInst*> counted(arena_);
    for (SCInst* inst : chosen_) {
      bool isResult = false;
      for (const SCUse& use : inst->GetDst()->uses) isResult |= use.inst->block == target;
      if (isResult) results += inst->GetDst()->Dwords();
      for (uint32_t s = 0; s < inst->GetSrcCount(); ++s) {
        SCInst* def = inst->GetSrcDefInst(s);
        if (!def || inst->GetSrc(s)->kind != kind::VectorTemp || isChosen_->TestBit(def->id) ||
            isCounted_->TestBit(def->id))
          continue;
        isCounted_->SetBit(def->id);
        counted.PushBack(def);
        inputs += inst->GetSrc(s)->Dwords();
      }
    }
    if (inputs < results)
      for (SCInst *inst = block->GetLastInst(), *before; inst; inst = before) {
        before = inst->GetPrevInst();
        if (!isChosen_->TestBit(inst->id)) continue;
        inst->TakeOut();
        target->InsertAfterPhis(inst);
      }
    for (const SCInst* inst : chosen_) isChosen_->ClearBit(inst->id);
    for (const SCInst* inst : counted) isCounted_->ClearBit(inst->id);
  }

  SCCFG* cfg_;
  Arena* arena_;
  SCLoopNest dominators_;
  const bool sinksImages_, onlyImages_;
  Vector<SCInst*> chosen_;  // to be moved to the target at hand
  BitVector *isChosen_, *isCounted_;
};

}  // namespace

void SinkValues(Compiler* compiler) { SCSinkIntoSuccessor(compiler->cfg).Run(); }

}  // namespace sc
