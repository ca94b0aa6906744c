/*
 * Reads register constraints off an instruction's opcode, class and operands, and changes nothing.
 * Sources are named by their index, and -1 stands for none. GetSharedSrcIndex asks MayLackResult
 * before it looks at opcodes, so for such a load the last source wins over any tied one. The other
 * functions can be called in any order.
 */
#include "sc/regalloc/constraints.h"

#include "sc/analysis/movement.h"
#include "sc/core/block.h"
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/target/target_info.h"

namespace sc {

// Null counts as no vector, so a destination or source that isn't there can be passed.
static bool IsVector(const SCOperand* operand) {
  return operand && (operand->IsVectorRegister() || operand->kind == kind::FixedVector);
}

bool MayLackResult(const SCInst* inst) {
  if (!inst->IsLoad() || !IsVector(inst->GetDst())) return false;
  // Where a source is tied already, a skipped load leaves that source's value, so the descriptor
  // alone doesn't count. The status flags below are still asked.
  if (SkipsByDescriptor(inst) && inst->GetTiedSrcIndex() < 0) return true;
  if (const SCInstMemBuf* buffer = inst->As<SCInstMemBuf>()) return buffer->tfe;
  if (const SCInstFlatBase* flat = inst->As<SCInstFlatBase>()) return flat->tfe;
  const SCInstImage* image = inst->As<SCInstImage>();
  return image && image->imageFlags & (SCInstImage::Tfe | SCInstImage::Lwe);
}

int32_t GetSharedSrcIndex(const SCInst* inst) {
  const SCOperand* result = inst->GetDst();
  // Behind this line the result isn't null, which the test for atomics relies on.
  if (!IsVector(result) && !(result && result->IsScalarRegister())) return -1;
  if (const SCInstVectorAluDPP* dpp = inst->As<SCInstVectorAluDPP>()) {
    auto allOn = [dpp](uint32_t i) { return dpp->GetSrc(i) && dpp->GetSrc(i)->immLow == 15; };
    // A source 1 or 2 that is absent, or has anything but 15 in immLow, counts as lanes that may
    // stay unwritten. Otherwise the tests below decide.
    if (dpp->keepOld || !allOn(1) || !allOn(2)) return 4;
  }
  if (MayLackResult(inst)) {
    const int32_t last = inst->GetSrcCount() - 1;
    // If the last source isn't a vector, or is the only source, there is nothing to share yet.
    return last && IsVector(inst->GetSrc(last)) ? last : -1;
  }
  if (inst->opcode == op::V_INTERP_P2_F32) return 3;
  if (inst->row().accumulates) return 2;
  if (inst->opcode == op::V_WRITELANE_B32) return inst->GetSrcCount() > 2 ? 2 : -1;
  if (inst->IsAtomic() && result->IsVectorRegister() && (inst->IsBuffer() || inst->IsImage())) return 2;
  return inst->GetTiedSrcIndex();
}

int32_t GetPreferredSrcIndex(const SCInst* inst) {
  auto isShort = [inst](uint32_t i) {
    // The constant must survive sign extension from 16 bits: 0xFFFF8000 is -32768 and passes, but
    // 0x8000 is 32768, would become -32768, and fails.
    return inst->TestSrcOperand(i) && int32_t(inst->GetSrc(i)->immLow) == int16_t(inst->GetSrc(i)->immLow);
  };
  switch (inst->opcode) {
    case op::S_ADD_I32:
    case op::S_MUL_I32: return isShort(1) ? 0 : -1;
    case op::S_CMPSEL_I32_B32:
    case op::S_CMPSEL_U32_B32:
    case op::S_CMPSEL_U64_B32: return isShort(2) ? 3 : -1;
    case op::V_MAD_F32: return inst->GetSrc(2)->IsVectorRegister() ? 2 : -1;
    case op::V_MAD_LEGACY_F32: {
      const Compiler* c = inst->compiler();
      const bool accumulates =
          c->targetInfo->HasHardwareOpcode(op::V_MAC_LEGACY_F32, false) || c->IsSwitchOn(Switch::RelaxedMultiplyZero);
      return accumulates && inst->GetSrc(2)->IsVectorRegister() ? 2 : -1;
    }
    default: return -1;
  }
}

bool ReadsAllLanes(const SCInst* inst) {
  return inst->opcode == op::V_READLANE_B32 || (inst->GetDst() && inst->GetDst()->kind == kind::FixedVector) ||
         inst->block->flags & SCBlockDerivatives;
}

Clause GetClause(const SCInst* inst) {
  // A copy between two accesses mostly needs no code.
  const SCInst *before = inst->GetPrevInst(), *next = inst->GetNextInst();
  if (inst->opcode == op::MERGE && before && next && before->opcode != op::MERGE && next->opcode != op::MERGE) {
    // Neither neighbour is a MERGE, so the recursion ends after one step. Load, copy, load stays
    // one clause; load, copy, store gives None for the copy.
    const Clause around = GetClause(before);
    return around == GetClause(next) && around != Clause::ScalarAtomic ? around : Clause::None;
  }
  if (inst->IsVectorMemory()) return inst->IsAtomic() ? Clause::VectorAtomic : Clause::VectorAccess;
  if (inst->Is<SCInstScalarMemLoad>()) return Clause::ScalarLoad;
  if (inst->Is<SCInstScalarMemStore>()) return Clause::ScalarStore;
  return inst->Is<SCInstScalarMemAtomic>() ? Clause::ScalarAtomic : Clause::None;
}

}  // namespace sc
