// Outputs that must come out the same in every program that computes them alike: their instructions are marked, and
// rewriting leaves marked ones as they are. Translation marks the outputs; this follows them back to all that their
// values come from, and to the branches that decide whether that runs.
#include "sc/stages/passes.h"
#include "sc/core/inst_classes.h"
#include "sc/core/shader_info.h"

namespace sc {
namespace {

constexpr uint32_t kMark = SCFlagReplacement;

class Marker {
 public:
  explicit Marker(SCCFG* cfg)
      : cfg_(cfg), insts_(cfg->compiler->passArena()), blocks_(cfg->compiler->passArena()) {}

  void Run() {
    cfg_->RebuildDominatorsAndLoops();
    cfg_->NewStamp();
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        if (inst->MustStay()) Root(inst);
    while (!insts_.empty() || !blocks_.empty()) {
      if (!insts_.empty()) Follow(insts_.PopBack());
      else FollowControl(blocks_.PopBack());
    }
  }

 private:
  void Mark(SCInst* inst) {
    if (!inst) return;
    inst->flags |= kMark;
    insts_.PushBack(inst);
  }
  void Mark(SCBlock* block) {
    if (block->flags & (SCBlockMark | SCBlockDominatesExit)) return;
    block->flags |= SCBlockMark;
    blocks_.PushBack(block);
  }

  void Root(SCInst* inst) {
    const SCShaderInfo* info = cfg_->compiler->shaderInfo;
    const uint32_t stage = cfg_->compiler->stage();
    const bool marked = inst->flags & kMark;
    const uint32_t written = inst->GetDst() ? inst->GetDst()->kind : 0;
    switch (written) {
      case kind::PositionTarget: return Mark(inst);
      case kind::LdsState:
        if (marked) return Mark(inst->GetSrcDefInst(1));
        break;
      case kind::BufferState:
        if (marked || info->IsExportVertexShader() || info->IsExportDomainShader()) return Mark(inst->GetSrcDefInst(2));
        break;
      case kind::OutputState: return Mark(inst->GetSrcDefInst(2));
      default: break;
    }
    if (inst->opcode == op::EXPORT && (stage == SCStageVS || stage == SCStageDS) && info->HasStreamOut()) Mark(inst);
    if (inst->opcode != op::FENCE || !info->IsLocalVertexShader()) return;
    // Outputs of this stage go through local memory: the stores that the fence waits for, one behind the other.
    for (SCInst* store = inst->GetSrcDefInst(0); store && store->IsDataShare() && store->IsStore();) {
      const bool two = store->HasTwoOffsets();
      Mark(store->GetSrcDefInst(1));
      if (two) Mark(store->GetSrcDefInst(2));
      store = store->GetSrcDefInst(two ? 3 : 2);
    }
  }

  void Follow(SCInst* inst) {
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      SCInst* def = inst->GetSrcDefInst(i);
      if (def && !(def->flags & kMark)) Mark(def);
    }
    if (!inst->IsPhi()) return Mark(inst->block);
    for (SCBlock* pred : inst->block->preds) Mark(pred);   // the way decides about the value
  }

  void FollowControl(SCBlock* block) {
    SCBlock* header = block->GetControlHeader();
    if (!header) {
      const FuncRegion* function = block->GetFuncRegion();
      if (function && !function->isMain)
        for (SCBlock* call : function->callingBlocks) Mark(call);
      return;
    }
    if (!cfg_->Visit(header)) return;
    if (header->IsIfHeader()) return Mark(header->GetBranchInst());
    Mark(header);   // for what is around the loop
    const WhileLoop* loop = static_cast<WhileLoop*>(header->region);
    for (SCBlock* pred : loop->exit->preds)
      if (pred->IsLoopExitingBlock()) Mark(pred);
    for (SCBlock* pred : loop->latch->preds)
      if (pred->BranchesToLoopLatch()) Mark(pred);
  }

  SCCFG* cfg_;
  Vector<SCInst*> insts_;     // marked, their sources not yet looked at
  Vector<SCBlock*> blocks_;   // likewise, and what leads to them
};

}  // namespace

void MarkOutputDependencies(Compiler* compiler) { Marker(compiler->cfg).Run(); }

}  // namespace sc
