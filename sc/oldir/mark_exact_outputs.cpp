// Positions must come out the same in every program that computes them alike: a picture that is drawn in two passes has
// gaps otherwise. So must the factors by which patches are divided, where two patches meet. All that they are computed
// from is marked, and rewriting leaves marked instructions as they are.
#include "sc/oldir/passes.h"

namespace sc {
namespace {

class ExactOutputs {
 public:
  explicit ExactOutputs(IRCFG* cfg) : cfg_(cfg), seen_(cfg->compiler->passArena()), queue_(cfg->compiler->passArena()) {}

  void Run() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        if (inst->flags & IrFlagEssential) Reach(inst);      // the program says so
        if (IsExact(inst)) Follow(inst);
      }
    while (!queue_.empty()) Follow(queue_.PopBack());
  }

 private:
  bool IsExact(const IRInst* inst) const {
    const HwLimits* limits = cfg_->compiler->limits;
    const uint32_t stage = cfg_->compiler->stage();
    // Others may compute positions of all that the stage hands on, or the client stores it.
    if (inst->opcode() == IrLDSWrite) return limits->IsLocalVertexStage();
    if (inst->opcode() != IrExportFloat) return false;
    if (limits->UsesStreamSelection() && (stage == SCStageVS || stage == SCStageDS)) return true;
    const ExportTo to = ExportTo(inst->exportKind());
    if (to != ExportTo::Ring) return to == ExportTo::Position || to == ExportTo::Factor;
    return limits->IsExportVertexStage() || limits->IsExportDomainStage() ||
           cfg_->outputs[inst->exported()].usage == Usage::Position;
  }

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
