// Accesses to a private array that would reach behind its end. What can be known now is decided now; otherwise the
// access gets one more source, the mask of lanes that may run it.
#include "sc/core/build.h"
#include "sc/core/object_descriptor.h"
#include "sc/transform/passes.h"

namespace sc {
namespace {

int32_t FindState(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
    if (inst->GetSrc(i) && inst->GetSrc(i)->kind == kind::ScratchGlobalState) return i;
  return -1;
}

}  // namespace

void CheckScratchGlobalBounds(Compiler* compiler) {
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts) {
      SCInstMemBuf* access = inst->As<SCInstMemBuf>();
      const int32_t state = access && (inst->IsLoad() || inst->IsStore()) ? FindState(inst) : -1;
      if (state < 0 || uint32_t(inst->GetSrc(state)->reg) >= compiler->cfg->scratchGlobals.size()) continue;
      const ObjectDescriptor* array = compiler->cfg->scratchGlobals[inst->GetSrc(state)->reg];
      const uint64_t end = array->GetAbsoluteOffset() + uint32_t(array->size);
      const SCSource address = inst->src(0);
      if (address.opnd->IsImm()) {
        if (end > UINT32_MAX || end > uint64_t(address.opnd->immLow) + access->immOffset) continue;
        SCOperand* result = inst->GetDst();
        if (inst->IsStore()) {   // what comes after it now comes after what was before
          while (result && !result->uses.empty()) {
            const SCUse use = result->uses[0];
            use.inst->SetSrc(use.srcIndex, inst->GetSrc(state));
          }
        } else {
          const uint32_t dwords = result->Dwords();
          SCInst* zero = SCInst::Create(compiler, dwords == 1 ? op::V_MOV_B32 : op::MERGE);
          zero->SetDst(0, result);
          for (uint32_t i = 0; i < dwords; ++i) zero->SetSrcImm(i, 0);
          block->InsertBefore(inst, zero);
        }
        inst->Remove();
        continue;
      }
      SCInst* sum = nullptr;
      const Part start(address.opnd, address.subloc, 4);
      if (access->immOffset) {
        sum = address.opnd->IsScalarRegister() ? Build(compiler, op::S_ADD_U32, ScalarTemp(), start, access->immOffset)
                                               : Build(compiler, op::V_ADD_U32, VectorTemp(), start, access->immOffset);
        block->InsertBefore(inst, sum);
      }
      const Part place = sum ? Part(sum, 0, 4) : start;
      SCInst* inside = Build(compiler, op::V_CMP_U32, MaskTemp(), place, uint32_t(end), CondLess);
      block->InsertBefore(inst, inside);
      inst->SetLaneMaskSrc(inside->GetDst());
    }
}

}  // namespace sc
