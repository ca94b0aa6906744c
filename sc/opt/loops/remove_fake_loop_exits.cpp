#include "sc/opt/loops/passes.h"

namespace sc {

void RemoveFakeLoopExits(Compiler* compiler) {
  for (SCBlock* header : compiler->cfg->blocks) {
    if (!header->IsLoopHeader()) continue;
    const SCInst* branch = header->GetBranchInst();
    if (branch && branch->IsInternal()) continue;
    SCBlock* exit = header->region->exit;
    if (exit->preds.size() < 2 || header->succs.size() < 2) continue;
    SCBlock* way = header->succs[1];   // the exit, or an empty block in front of it
    SCBlock* last = way == exit ? header : way;
    if (!SCBlock::HasEdge(last, exit) || (way != exit && (way->preds.size() != 1 || way->succs.size() != 1)))
      continue;
    compiler->cfg->RebuildDominatorsAndLoops();
    exit->RemovePhiSources(exit->GetPredIndex(last));
    header->RemoveEdge(way);
    if (way != exit) {
      way->RemoveEdge(exit);
      header->RemoveDomChild(way);
      way->Unlink();
    }
    header->RemoveDomChild(exit);
    SCBlock::AddDomChild(compiler->cfg->FindCommonDominator(exit), exit);
    compiler->cfg->hasDominators = true;
  }
}

}  // namespace sc
