#include "sc/core/inst_classes.h"
#include "sc/opt/halves/passes.h"
#include "sc/target/target_info.h"

namespace sc {

SCInst* SplitHalfUsedPacked(SCInst* inst) {
  Compiler* compiler = inst->compiler();
  const uint32_t halfOpcode = compiler->targetInfo->Get16BitOpcode(inst->opcode);
  if (halfOpcode == op::Absent) return nullptr;
  uint32_t bytes = 0;   // that are read
  for (const SCUse& use : inst->GetDst()->uses) {
    const SCSource& source = use.inst->src(use.srcIndex);
    const uint32_t limit = use.inst->GetSrcSizeLimit(use.srcIndex);
    const uint32_t size = limit && limit < source.size ? limit : source.size;
    bytes |= ((1u << size) - 1) << source.subloc % 4;
  }
  const bool low = bytes & 3, high = bytes & 12;
  if (low == high) return nullptr;

  // Sources come in pairs, the low half's first.
  SCInst* half = SCInst::CreateWithVectorTemp(compiler, halfOpcode);
  for (uint32_t i = 0; i < inst->GetSrcCount() / 2; ++i) half->CopySrcFrom(i, 2 * i + high, inst);
  if (half->IsVectorAlu() && inst->IsVectorAlu()) half->CopyModifiers(inst->AsVectorAlu());
  half->origin = inst->origin;
  inst->block->InsertBefore(inst, half);

  while (inst->HasReaders()) {
    const SCUse use = inst->GetDst()->uses[0];
    const SCSource source = use.inst->src(use.srcIndex);
    use.inst->SetSrcFull(use.srcIndex, half->GetDst(), source.subloc % 2, source.size,
                         use.inst->GetSrcExtend(use.srcIndex));
  }
  half->flags |= inst->flags & SCFlagKeep;
  inst->Remove();
  return half;
}

}  // namespace sc
