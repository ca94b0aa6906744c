#include "sc/core/inst_classes.h"
#include "sc/opt/ifs/passes.h"

namespace sc {

void FoldIfBranchConditions(Compiler* compiler) {
  auto isImm = [](const SCInst* inst, uint32_t i, uint32_t value) {
    return inst->GetSrc(i) && inst->GetSrc(i)->IsImm() && inst->GetSrc(i)->immLow == value;
  };
  auto definition = [](const SCInst* inst, uint32_t i, uint32_t opcode) {
    SCInst* def = inst->GetSrcDefInst(i);
    return def && def->opcode == opcode ? def : nullptr;
  };
  for (SCBlock* block : compiler->cfg->blocks) {
    SCInst* branch = block->IsIfHeader() ? block->GetBranchInst() : nullptr;
    // (condition ? ~0 : 0) != 0
    SCInst* compare = branch ? definition(branch, 0, op::V_CMP_I32) : nullptr;
    if (!compare || compare->GetCondition() != 2 || !isImm(compare, 1, 0)) continue;
    SCInst* select = definition(compare, 0, op::V_CNDMASK_B32);
    if (!select || !isImm(select, 0, 0) || !isImm(select, 1, ~0u)) continue;
    branch->CopySrcFrom(0, 2, select);
  }
}

}  // namespace sc
