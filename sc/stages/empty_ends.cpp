// Scheduling orders one block at a time. What a vertex program computes in its first block, beside its inputs, and in
// its last one, beside its exports, joins the blocks between them: there is more to do there while
// loads are on their way.
#include "sc/core/bitset.h"
#include "sc/core/inst_classes.h"
#include "sc/stages/passes.h"

namespace sc {
namespace {

bool IsOnlyWay(const SCBlock* from, const SCBlock* to) { return from->succs.size() == 1 && to->preds.size() == 1; }

void EmptyExit(SCBlock* exit) {
  SCBlock* before = exit->GetPredecessor(0);
  if (!before || !IsOnlyWay(before, exit) || before->IsMainEntry() || before->GetBranchInst()) return;
  for (SCInst *inst = exit->GetFirstInst(), *next; inst; inst = next) {
    next = inst->GetNextInst();
    if (inst->IsPhi() || inst->opcode == op::FENCE) return;
    if (inst->IsTerminatorLike() || inst->opcode == op::S_ENDPGM) continue;
    inst->Unlink();
    before->Append(inst);
  }
}

void EmptyEntry(SCBlock* entry) {
  SCBlock* behind = entry->GetSuccessor(0);
  if (!behind || !IsOnlyWay(entry, behind) || behind->IsMainExit()) return;
  Compiler* compiler = entry->compiler();
  BitVector* needed = BitVector::Create(compiler->nextInstId, compiler->passArena());
  for (SCInst *inst = entry->GetLastInst(), *previous; inst; inst = previous) {
    previous = inst->GetPrevInst();
    const bool isFree = inst->IsAlu() || inst->opcode == op::MERGE || (inst->IsLoad() && !inst->IsStore());
    if (isFree && !needed->TestBit(inst->id) && !(inst->flags & (SCFlagSetUp | SCFlagKeep))) {
      inst->Unlink();
      behind->Prepend(inst);
      continue;
    }
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (const SCInst* source = inst->GetSrcDefInst(i)) needed->SetBit(source->id);
  }
}

}  // namespace

void EmptyEnds(Compiler* compiler) {
  EmptyExit(compiler->cfg->GetMainExitBlock());
  if (compiler->stage() == SCStageVS) EmptyEntry(compiler->cfg->GetMainEntryBlock());
}

}  // namespace sc
