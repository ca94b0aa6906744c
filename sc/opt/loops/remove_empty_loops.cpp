#include "sc/opt/loops/passes.h"

namespace sc {

void RemoveEmptyLoops(Compiler* compiler) {
  Vector<SCBlock*> headers(compiler->passArena());
  for (SCBlock* block : compiler->cfg->blocks)
    if (block->IsLoopHeader()) headers.PushBack(block);
  while (!headers.empty()) {   // inner loops first
    SCBlock* header = headers.PopBack();
    WhileLoop* loop = static_cast<WhileLoop*>(header->region);
    SCBlock *latch = loop->latch, *exit = loop->exit;
    auto isOnly = [header](const BlockList<SCBlock>& list) { return list.size() == 1 && list[0] == header; };
    if (header->HasInsts() || header->succs.size() != 2 || header->preds.size() != 2 || latch->HasInsts() ||
        !isOnly(latch->preds) || !isOnly(latch->succs) || !SCBlock::HasEdge(header, exit))
      continue;
    SCBlock* before = header->preds[header->preds[0] == latch];
    before->ReplaceSucc(header, exit);
    exit->ReplacePred(header, before);
    header->RemoveDomChild(exit);
    before->RemoveDomChild(header);
    SCBlock::AddDomChild(before, exit);
    header->Unlink();
    latch->Unlink();
    exit->region = loop->parent;
    exit->MergeNextBlock();
    before->MergeNextBlock();
  }
}

}  // namespace sc
