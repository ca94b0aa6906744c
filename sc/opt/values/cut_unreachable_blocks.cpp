// Branches on constants go one way in all lanes. What only the other way leads to never runs.
#include "sc/core/bitset.h"
#include "sc/core/cfg.h"
#include "sc/core/inst_classes.h"
#include "sc/opt/values/passes.h"

namespace sc {
namespace {

// The only successor that runs, or -1.
int32_t WayOf(const SCBlock* block) {
  const SCInst* branch = block->GetBranchInst();
  if (!branch || block->succs.size() != 2) return -1;
  const SCOperand* mask = branch->GetSrc(0);
  if (branch->opcode == op::SIF_CMP_U32) {
    const SCOperand* other = branch->GetSrc(1);
    const uint32_t condition = branch->GetCondition();
    if (!mask->IsImm() || !other->IsImm() || mask->immLow != other->immLow) return -1;
    return condition == CondEqual ? 0 : condition == CondNotEqual ? 1 : -1;
  }
  if (branch->opcode != op::IF_TRUE && branch->opcode != op::IF_FALSE) return -1;
  if (const SCInst* def = mask->GetDefInst(); def && def->opcode == op::LANEMASK_MOV) mask = def->GetSrc(0);
  if (!mask->IsImm() || (mask->imm && ~mask->imm)) return -1;
  return (mask->imm != 0) == (branch->opcode == op::IF_FALSE);
}

}  // namespace

void CutUnreachableBlocks(Compiler* compiler) {
  SCCFG* cfg = compiler->cfg;
  BitVector* reachable = BitVector::Create(cfg->blockCount, compiler->passArena());
  Vector<SCBlock*> open(compiler->passArena());
  auto reach = [&](SCBlock* block) {
    if (reachable->TestBit(block->id)) return;
    reachable->SetBit(block->id);
    open.PushBack(block);
  };
  for (FuncRegion* function : cfg->functions) reach(function->entry);
  bool cuts = false;
  while (!open.empty()) {
    SCBlock* block = open.PopBack();
    const int32_t way = WayOf(block);
    cuts |= way >= 0;
    for (uint32_t i = 0; i < block->succs.size(); ++i)
      if (way < 0 || uint32_t(way) == i) reach(block->succs[i]);
  }
  if (!cuts) return;
  for (FuncRegion* function : cfg->functions)
    if (!reachable->TestBit(function->exit->id)) return;   // a loop without an end
  if (cfg->RemoveUnreachableBlocks(reachable)) compiler->isClean = false;
}

}  // namespace sc
