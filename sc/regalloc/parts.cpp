// Parts of wide values are read where they came from:
//
//     v7:8 = MERGE v5, v6                  v7:8 = MERGE v5, v6
//     … v7                                 … v7
//     v8 = V_ADD_U32 v7[4:4], 1      →     v8 = V_ADD_U32 v6, 1
//     … v6                                 … v6
//
// Only what is needed behind the reader anyway is read instead. So no value lives longer, and v7 needs a register less.
#include "sc/regalloc/allocator.h"
#include "sc/regalloc/constraints.h"

namespace sc {

// By virtual register: the one that it is a copy of, or itself.
void SCRegisterAllocator::FindOrigins(const Class& c, Vector<uint32_t>* origins) {
  origins->Resize(c.values.size());
  for (uint32_t reg = 0; reg < c.values.size(); ++reg) (*origins)[reg] = reg;
  for (const SCInst* merge : function_->copies) {
    if (merge->opcode != op::MERGE || merge->GetNumDsts() != 1 || ClassOf(merge->GetDst()) != &c) continue;
    uint32_t reg = merge->GetDst()->reg;
    for (const SCSource& source : merge->srcs())
      for (uint32_t d = 0; d < Dwords(source); ++d, ++reg)
        if (ClassOf(source.opnd) == &c) (*origins)[reg] = (*origins)[source.opnd->reg + source.subloc / 4 + d];
  }
}

bool SCRegisterAllocator::ReadWhereMade(Class& c) {
  Vector<uint32_t> origins(workArena());
  FindOrigins(c, &origins);
  RegisterSet alive(workArena());
  alive.SetUniverse(c.values.size());
  auto insert = [&](const Operand& operand) {
    for (uint32_t reg = operand.first; reg < operand.first + operand.count; ++reg) alive.Insert(reg);
  };
  bool changed = false;
  for (uint32_t block : order_) {
    alive.Clear();
    ForEachWay(c, block, [&](uint32_t to) { alive.InsertAll(c.aliveAtStart[to]); }, insert);
    for (uint32_t i = c.blocks[block].end; i-- > c.blocks[block].code;) {
      const Instruction& read = c.instructions[i];
      for (uint32_t r = 0; r < read.results; ++r) {
        const Operand& result = c.ResultsOf(read)[r];
        alive.RemoveRange(result.first, result.first + result.count);
      }
      SCInst* inst = read.inst;
      const int32_t shared = GetSharedSrcIndex(inst);
      const bool isOpaque = inst->IsControlFlow() || inst->opcode == op::CALL || inst->IsInternal();
      for (uint32_t s = 0; s < inst->GetSrcCount() && !isOpaque; ++s) {
        const SCSource source = inst->src(s);
        if (ClassOf(source.opnd) != &c || int32_t(s) == shared) continue;
        const uint32_t first = source.opnd->reg + source.subloc / 4, count = Dwords(source), from = origins[first];
        SCOperand* value = c.values[from].value;
        bool isThere = from != first && from + count <= value->reg + Dwords(value) &&
                       (from - value->reg) % RegisterAlignment(c.vector, count) == 0;
        for (uint32_t d = 0; d < count && isThere; ++d)
          isThere = origins[first + d] == from + d && alive.Contains(from + d);
        if (!isThere) continue;
        inst->SetSrcFull(s, value, 4 * (from - value->reg) + source.subloc % 4, source.size, inst->GetSrcExtend(s));
        changed = true;
      }
      for (const SCSource& source : inst->srcs())
        if (ClassOf(source.opnd) == &c) insert({source.opnd->reg + source.subloc / 4u, uint16_t(Dwords(source)), 0});
    }
  }
  return changed;
}

}  // namespace sc
