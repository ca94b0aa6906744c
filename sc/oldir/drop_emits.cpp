// A geometry program may emit so many vertices; those beyond have no room, and the hardware doesn't count them. Where
// it is certain that enough have been emitted before, the vertex isn't stored at all:
//
//     dcl_max_output_vertex_count(2)
//     emit  emit  emit                 the third one goes
//
// The count only grows. So on all ways to an instruction, it is at least what the shortest one gives.
// All counts are found together, from above: in the program's order a loop's own count is known before what its rounds
// add to it, and a round can't make it smaller.
#include <algorithm>

#include "sc/oldir/passes.h"

namespace sc {
namespace {

class EmitCounter {
 public:
  explicit EmitCounter(IRCFG* cfg) : cfg_(cfg), below_(cfg->compiler->passArena()) {}

  void Run() {
    while (LowerCounts()) {}
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (inst->IsValid() && inst->opcode() == IrExportFloat) Visit(inst);
  }

 private:
  void Visit(IRInst* inst) {
    const ExportTo to = ExportTo(inst->exportKind());
    if (to == ExportTo::Ring && inst->srcCount > 1 && IsOutside(inst, 2, std::max(FirstUsedChannel(inst->GetDstMask()), 0)))
      return inst->Remove();                   // the channels that aren't written read nothing
    uint32_t& message = inst->message();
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
    return def->opcode() == IrSetGTUint && def->GetSrcLiteral(1, c, &value) && AtLeast(def, 2, c) >= value;
  }

  static bool Counts(const IRInst* inst) {
    return inst->opcode() == IrMovFloat || inst->opcode() == IrAddInt || inst->opcode() == IrPhi;
  }

  uint32_t AtLeast(const IRInst* inst, uint32_t i, uint32_t c) const {
    uint32_t value;
    if (inst->GetSrcLiteral(i, c, &value)) return std::min(value, kMost);
    const IRInst* def = inst->GetParm(i);
    c = ChannelOf(inst->GetOperand(i)->swizzle, c) & 3;
    if (!def || !Counts(def) || !def->WritesChannel(c)) return 0;
    const uint32_t place = 4 * def->id + c;
    return place < below_.size() ? kMost - below_[place] : kMost;
  }

  // Whether any has changed.
  bool LowerCounts() {
    bool changes = false;
    for (Block* block : cfg_->blocks)
      for (const IRInst* inst : block->insts) {
        if (!inst->IsValid() || !Counts(inst)) continue;
        for (uint32_t c = 0; c < 4; ++c) {
          if (!inst->WritesChannel(c)) continue;
          uint32_t least = AtLeast(inst, 1, c);
          if (inst->opcode() == IrAddInt) least = std::min(least + AtLeast(inst, 2, c), kMost);
          for (int32_t way = 2; inst->opcode() == IrPhi && way <= inst->srcCount; ++way)
            least = std::min(least, AtLeast(inst, way, c));
          uint32_t& below = below_.At(4 * inst->id + c);
          changes |= below != kMost - least;
          below = kMost - least;
        }
      }
    return changes;
  }

  static constexpr uint32_t kMost = 1 << 20;
  IRCFG* cfg_;
  Vector<uint32_t> below_;                     // kMost, by instruction and channel
};

}  // namespace

void DropEmits(Compiler* compiler) { EmitCounter(compiler->oldIr).Run(); }

}  // namespace sc
