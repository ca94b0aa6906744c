// Chips don't test every buffer access against the buffer's end. A store by an index or offset gets one more source,
// the mask of lanes whose place is inside.
#include "sc/core/build.h"
#include "sc/transform/passes.h"

namespace sc {

bool SCInst::NeedsStoreBoundsMask() const {
  const SCInstMemBuf* store = As<SCInstMemBuf>();
  if (!store || !IsStore() || GetSrcSizeLimit(2) > 4 || store->addr64 || store->addTid) return false;
  const SCOperand* state = GetDst();
  if (state && state->kind >= kind::BufferState && state->kind <= kind::BufferState + 3) return false;
  return store->offen || store->idxen;
}

void AddBufferStoreBoundsMasks(Compiler* compiler) {
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts) {
      if (!inst->NeedsStoreBoundsMask()) continue;
      auto place = [block, inst](SCInst* made) {
        block->InsertBefore(inst, made);
        return made;
      };
      const SCInstMemBuf* store = inst->As<SCInstMemBuf>();
      const SCSource resource = inst->src(3);
      Part first(inst->GetSrc(0), inst->src(0).subloc, 4);   // the index comes first, the offset behind it
      if (!store->offen) {
        SCInst* index = place(Build(compiler, op::V_MOV_B32, VectorTemp(), first));
        SCOperand* scalar = inst->GetSrc(1);
        if (scalar && !(scalar->IsImm() && scalar->immLow == 0))
          index = place(Build(compiler, op::V_ADD_U32, VectorTemp(), Part(scalar, inst->src(1).subloc, 4), index));
        if (store->immOffset) index = place(Build(compiler, op::V_ADD_U32, VectorTemp(), store->immOffset, index));
        first = Part(index, 0, 4);
      } else if (store->idxen && first.subloc == 0) {
        const SCInst* pair = inst->GetSrcDefInst(0);
        if (pair && pair->opcode == op::MERGE && pair->GetNumDsts() == 1 && pair->src(0).size == 4)
          first = Part(pair->src(0));
      }
      const Part records(resource.opnd, resource.subloc + 8, 4);   // how many the buffer has
      inst->SetLaneMaskSrc(place(Build(compiler, op::V_CMP_U32, MaskTemp(), records, first, CondGreater))->GetDst());
    }
}

}  // namespace sc
