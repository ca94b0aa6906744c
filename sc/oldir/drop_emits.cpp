// A geometry program may emit so many vertices; those beyond have no room, and the hardware doesn't count them. Where
// it is certain that enough have been emitted before, the vertex isn't stored at all:
//
//     dcl_max_output_vertex_count(2)
//     emit  emit  emit                 the third one goes
//
// The count only grows. So on all ways to an instruction, it is at least what the shortest one gives.
#include <algorithm>

#include "sc/oldir/passes.h"

namespace sc {
namespace {

class EmitCounter {
 public:
  explicit EmitCounter(IRCFG* cfg) : cfg_(cfg), known_(cfg->compiler->passArena()) {}

  void Run() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (inst->IsValid() && inst->opcode() == IrExportFloat) Visit(inst);
  }

 private:
  static constexpr uint32_t kDeep = 500;

  void Visit(IRInst* inst) {
    const ExportTo to = ExportTo(inst->opData[5]);
    if (to == ExportTo::Ring && inst->srcCount > 1 && IsOutside(inst, 2, 0)) return inst->Remove();
    uint32_t& message = inst->opData[4];
    if (to != ExportTo::Message || message == msg::Cut || !IsOutside(inst, 1, 0)) return;
    if (message == msg::Emit) inst->Remove();
    else if (message == msg::EmitThenCut) message = msg::Cut;
  }

  // Whether the source's channel says that there is no room: as a place, or as an answer.
  bool IsOutside(const IRInst* inst, uint32_t i, uint32_t c) {
    uint32_t value;
    if (inst->GetSrcLiteral(i, c, &value)) return value == 0 ? i == 1 : value == kOutsideRing;
    const IRInst* def = inst->GetParm(i);
    if (!def) return false;
    c = ChannelOf(inst->GetOperand(i)->swizzle, c) & 3;
    if (def->opcode() == IrMovFloat) return IsOutside(def, 1, c);
    if (def->opcode() == IrCndEInt) return IsOutside(def, 1, c);
    return def->opcode() == IrSetGTUint && def->GetSrcLiteral(1, c, &value) && AtLeast(def, 2, c, 0) >= value;
  }

  uint32_t AtLeast(const IRInst* inst, uint32_t i, uint32_t c, uint32_t depth) {
    uint32_t value;
    if (inst->GetSrcLiteral(i, c, &value)) return value;
    const IRInst* def = inst->GetParm(i);
    if (!def || depth == kDeep) return 0;
    c = ChannelOf(inst->GetOperand(i)->swizzle, c) & 3;
    uint32_t& known = known_.At(4 * def->id + c);
    if (known) return known - 1;
    known = kMost + 1;                         // around a loop it only grows
    uint32_t result = 0;
    if (def->opcode() == IrMovFloat) result = AtLeast(def, 1, c, depth + 1);
    if (def->opcode() == IrAddInt) result = std::min(AtLeast(def, 1, c, depth + 1) + AtLeast(def, 2, c, depth + 1), kMost);
    if (def->opcode() == IrPhi) {
      result = kMost;
      for (int32_t way = 1; way <= def->srcCount; ++way) result = std::min(result, AtLeast(def, way, c, depth + 1));
    }
    known_[4 * def->id + c] = result + 1;
    return result;
  }

  static constexpr uint32_t kMost = 1 << 20;
  IRCFG* cfg_;
  Vector<uint32_t> known_;                     // + 1, by instruction and channel
};

}  // namespace

void DropEmits(Compiler* compiler) { EmitCounter(compiler->oldIr).Run(); }

}  // namespace sc
