// Scalar code that a loop repeats moves in front of it, and of the loops around that one.
//
//     loop:                                        d = S_LOAD_DWORD table, 32
//       d = S_LOAD_DWORD table, 32                 loop:
//       x = BUFFER_LOAD_DWORD i, 0, d                x = BUFFER_LOAD_DWORD i, 0, d
//
// A wave computes it once whichever lanes run, so no lane does more than before. Loads move if they may run in vain
// (sc/analysis/movement.h). What has moved takes registers through the whole loop; each loop has room for so many.
//
// This step runs early and makes loops smaller for all others. Vector code, and addresses that only expansion brings,
// move later: sc/opt/loops/move_invariants.cpp.
#include "sc/analysis/movement.h"
#include "sc/core/inst_classes.h"
#include "sc/opt/values/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

class CodeMotion {
 public:
  explicit CodeMotion(SCCFG* cfg)
      : cfg_(cfg),
        arena_(cfg->compiler->passArena()),
        dominators_(cfg),
        order_(arena_),
        taken_(arena_) {}

  void Run() {
    cfg_->RebuildDominatorsAndLoops();
    dominators_.Build();
    constexpr int32_t kOthers = 40;               // dwords that the code in a loop needs itself
    room_ = int32_t(cfg_->compiler->targetInfo->GetSgprBudget()) - kOthers;
    taken_.Resize(cfg_->blockCount);
    cfg_->CountPostOrderBlocks(order_);
    for (uint32_t i = order_.size(); i-- > 0;)    // definitions before their readers
      if (order_[i]->GetInnermostLoop())
        for (SCInst *inst = order_[i]->GetFirstInst(), *next; inst; inst = next) {
          next = inst->GetNextInst();
          if (IsMovable(inst)) Move(inst);
        }
  }

 private:
  bool IsMovable(const SCInst* inst) const {
    const SCOperand* result = inst->GetDst();
    if (!result || result->kind != kind::ScalarTemp || inst->MustStay()) return false;
    for (uint32_t i = 1; i < inst->GetNumDsts(); ++i)
      if (inst->GetDst(i) && !inst->GetDst(i)->uses.empty()) return false;
    if (const SCInstScalarMem* load = inst->As<SCInstScalarMem>())
      return inst->IsLoad() && !load->glc && MayRunInVain(inst) && !IsPinned(inst, dominators_);
    return (inst->IsScalarAlu() || inst->opcode == op::MERGE) && !inst->ReadsScc() && !IsPinned(inst, dominators_);
  }

  void Move(SCInst* inst) {
    SCBlock* target = nullptr;
    const int32_t dwords = inst->GetDst()->Dwords();
    for (const WhileLoop* loop = inst->block->GetInnermostLoop(); loop; loop = target->GetInnermostLoop()) {
      SCBlock* before = loop->entry->dom.parent;
      if (!before || before->IsInRegion(loop) || taken_[loop->entry->id] + dwords > room_) break;
      bool isThere = true;
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
        if (const SCInst* def = inst->GetSrcDefInst(i)) isThere &= dominators_.IsDfsAncestor(def->block, before);
      const SCInst* branch = before->GetBranchInst();
      if (!isThere || (inst->row().setsScc && branch && branch->ReadsScc())) break;
      taken_[loop->entry->id] += dwords;
      target = before;
    }
    if (!target) return;
    inst->TakeOut();
    target->InsertBeforeBranch(inst);
  }

  SCCFG* cfg_;
  Arena* arena_;
  SCLoopNest dominators_;
  Vector<SCBlock*> order_;
  Vector<int32_t> taken_;       // dwords, by header
  int32_t room_ = 0;
};

}  // namespace

void MoveCode(Compiler* compiler) { CodeMotion(compiler->cfg).Run(); }

}  // namespace sc
