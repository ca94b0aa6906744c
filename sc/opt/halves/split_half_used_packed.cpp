#include "sc/core/inst_classes.h"
#include "sc/core/use_map.h"
#include "sc/opt/halves/passes.h"
#include "sc/target/target_info.h"

namespace sc {

SCInst* SplitHalfUsedPacked(SCInst* inst, SCUseMap* uses) {
  Compiler* compiler = inst->compiler();
  const uint32_t halfOpcode = compiler->targetInfo->Get16BitOpcode(inst->opcode);
  if (halfOpcode == op::Absent) return nullptr;
  uint32_t bytes = 0;   // that are read
  for (const SCUse& use : uses->EqualRange(inst->GetDst())) {
    const SCSource& source = use.inst->src(use.srcIndex);
    const uint32_t limit = use.inst->GetSrcSizeLimit(use.srcIndex);
    const uint32_t size = limit && limit < source.size ? limit : source.size;
    bytes |= ((1u << size) - 1) << source.subloc % 4;
  }
  const bool low = bytes & 3, high = bytes & 12;
  if (low == high) return nullptr;

  // Sources come in pairs, the low half's first.
  SCInst* half = SCInst::CreateWithVectorTemp(compiler, halfOpcode, 1);
  for (uint32_t i = 0; i < inst->GetSrcCount() / 2; ++i) half->CopySrcFrom(i, 2 * i + high, inst);
  if (half->IsVectorAlu() && inst->IsVectorAlu()) half->CopyModifiers(inst->AsVectorAlu());
  half->origin = inst->origin;
  inst->block->InsertBefore(inst, half);
  uses->AddInstUses(half);

  Vector<SCUse> readers(compiler->passArena());
  uses->CopyUses(inst->GetDst(), readers);
  for (const SCUse& use : readers) {
    SCInst* reader = use.inst;
    const uint32_t i = use.srcIndex;
    const SCSource source = reader->src(i);
    uses->RemoveUse(inst->GetDst(), use);
    reader->SetSrcFull(i, half->GetDst(), source.subloc % 2, source.size, reader->GetSrcExtend(i));
    uses->AddUse(half->GetDst(), use);
  }
  uses->RemoveInstUses(inst);
  half->flags |= inst->flags & SCFlagKeep;
  inst->Remove();
  return half;
}

}  // namespace sc
