// Arithmetic on halves in pairs of channels, as chips can do it two at a time:
//
//     %4 = IrAddFlt16 %1, %2     ──▶     %4.xy = IrAddFlt16 %1.xy__, %2.xy__
//                                        %5.zw = IrAddFlt16 %1.__zw, %2.__zw, prev %4.xy__
//
// Bytes, which have no operation of their own on chips, stay together: these compute four.
#include "sc/core/opcode_table.h"
#include "sc/oldir/passes.h"

namespace sc {

void PairHalves(Compiler* compiler) {
  IRCFG* cfg = compiler->oldIr;
  if (!cfg->packs) return;
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts) {
      const uint32_t mask = inst->GetDstMask();
      const bool first = inst->WritesChannel(0) && inst->WritesChannel(1), second = inst->WritesChannel(2) && inst->WritesChannel(3);
      const bool others = first ? inst->WritesChannel(2) || inst->WritesChannel(3) : inst->WritesChannel(0) || inst->WritesChannel(1);
      if (!inst->opInfo->HasHw(IrHwPacks) || inst->opInfo->machineOpcode() == op::Absent || inst->opInfo->HasHw(IrHwWhole) || !inst->IsValueInst() || !(first || second) || !others) continue;

      // The copy in front writes x and y; the instruction itself, whom all readers know, the others.
      IRInst* front = inst->Clone();
      front->SetOperandRegNumType(0, front->id, front->DstType());
      front->SetDstMask(MaskOffUnwritten(mask, kWriteXY));
      inst->SetDstMask(MaskOffUnwritten(mask, kWriteZW));
      for (IRInst* part : {front, inst})
        for (int32_t i = 1, own = part->srcCount - part->HasPrevValueOperand(); i <= own; ++i)
          part->SetSrcSwizzle(i, SwizzleSelect(part->GetOperand(i)->swizzle, FlagsFromMask(part->GetDstMask())));
      block->InsertBefore(inst, front);
      const uint32_t kept = inst->HasPrevValueOperand() ? inst->GetOperand(inst->srcCount)->swizzle : kUnusedSwizzle;
      inst->SetPrevValueReg(front);
      inst->SetSrcSwizzle(inst->srcCount, SwizzleSelect(kIdentitySwizzle, SelectorFlags(kept) | FlagsFromMask(front->GetDstMask())));
    }
}

}  // namespace sc
