// Positions must come out the same in every program that computes them alike: a picture that is drawn in two passes has
// gaps otherwise. All that they are computed from is marked, and rewriting leaves marked instructions as they are.
#include "sc/oldir/passes.h"

namespace sc {
namespace {

class ExactOutputs {
 public:
  explicit ExactOutputs(IRCFG* cfg) : cfg_(cfg), seen_(cfg->compiler->passArena()), queue_(cfg->compiler->passArena()) {}

  void Run() {
    const bool isLast = !cfg_->compiler->limits->IsExportVertexStage() && !cfg_->compiler->limits->IsExportDomainStage();     // others may compute positions of all outputs
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        if (inst->opcode() != IrExportFloat) continue;
        const ExportTo to = ExportTo(inst->exportKind());
        const bool isRing = to == ExportTo::Ring && (!isLast || cfg_->outputs[inst->exported()].usage == Usage::Position);
        if (to == ExportTo::Position || isRing) Follow(inst);
      }
    while (!queue_.empty()) Follow(queue_.PopBack());
  }

 private:
  void Reach(IRInst* inst) {
    if (!inst || seen_.At(inst->id)) return;
    seen_[inst->id] = 1;
    inst->resultFlags |= IrResultPrecise;
    queue_.PushBack(inst);
  }

  void Follow(const IRInst* inst) {
    for (int32_t i = 1; i <= inst->srcCount; ++i) Reach(inst->GetParm(i));
    if (inst->opcode() != IrPhi || followsBranches_) return;
    // Which way was taken decides about the value. Few positions have such values, so all branches count.
    followsBranches_ = true;
    for (Block* block : cfg_->blocks)
      if (IfHeader* header = block->As<IfHeader>()) Reach(header->condition);
  }

  IRCFG* cfg_;
  Vector<uint8_t> seen_;
  Vector<IRInst*> queue_;
  bool followsBranches_ = false;
};

}  // namespace

void MarkExactOutputs(Compiler* compiler) { ExactOutputs(compiler->oldIr).Run(); }

}  // namespace sc
