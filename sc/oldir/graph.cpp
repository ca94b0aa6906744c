// The old IR's graph: what can't run goes, blocks in a row become one, and dominators.
#include "sc/oldir/ircfg.h"

namespace sc {

// ---- Clean-up

void IRCFG::RemoveUnreachableBlocks() {
  Arena* temporary = compiler->passArena();
  Vector<Block*> reached(temporary);
  Vector<uint8_t> seen(temporary);
  seen.Resize(nextBlockId);
  auto visit = [&](Block* block) {
    if (seen[block->id]) return;
    seen[block->id] = 1;
    reached.PushBack(block);
  };
  visit(entryBlock);
  for (uint32_t i = 0; i < reached.size(); ++i) {    // first come, first served: about as they lie in memory
    ReadAhead(reached[i]);
    for (Block* succ : reached[i]->succs) visit(succ);
    if (const CallBlock* call = reached[i]->As<CallBlock>()) visit(call->callee);
  }
  if (reached.size() == nextBlockId - removedBlocks) return;

  for (Block* block : blocks) {
    // Partners stay: an if whose parts both end in jumps keeps its footer, a loop that nobody repeats its own.
    if (seen[block->id] || block == exitBlock) continue;
    auto stays = [&seen](const Block* header) { return seen[header->id] && !header->IsSimple(); };
    const bool isPartner = (block->IsIfFooter() && stays(block->As<IfFooter>()->header)) ||
                           (block->IsLoopFooter() && stays(block->As<LoopFooter>()->header)) ||
                           (block->IsPostLoopFooter() && stays(block->As<PostLoopFooter>()->header)) ||
                           (block->IsSubrExit() && stays(block->As<SubrExitBlock>()->entry));
    while (!block->succs.empty()) Block::RemoveEdge(block, block->succs[0]);
    if (isPartner) continue;
    for (IRInst* inst : block->insts) {
      if (inst->dst().reg()) inst->dst().reg()->RemoveDef(inst);
      inst->Remove();
    }
    block->preds.Clear();
    block->RemoveAndUnlink();
  }
}

void IRCFG::CleanUpBlocks() {
  auto plainBetween = [this](Block* from, Block* to) {
    Block* middle = new (blockArena) Block(compiler);
    middle->nestingLevel = (from->IsIfHeader() || from->IsLoopHeader() ? to : from)->nestingLevel;
    from->SplitEdge(to, middle);
    if (IfHeader* header = from->As<IfHeader>()) header->ReplacePart(to, middle);
    return middle;
  };
  for (Block* block : blocks) {
    if ((block->IsIfFooter() || block->IsPostLoopFooter()) && !block->succs.empty()) {
      Block* succ = block->succs[0];
      if (!succ->IsSimple() && !succ->IsExit()) InsertBlockAfter(block, plainBetween(block, succ));
    }
    if (block->IsIfHeader() || block->IsLoopHeader()) {
      Block* pred = block->preds[0];
      if (!pred->IsSimple() && !pred->IsEntry()) InsertBlockBefore(block, plainBetween(pred, block));
    }
    while (block->IsSimple() && block->succs.size() == 1) {
      Block* next = block->succs[0];
      if (!next->IsSimple() || next->preds.size() != 1 || next->succs.empty() || next == block) break;
      if (block->insts.IsEmpty() && NextInList(block) == next && block->preds.size() == 1) {   // so no instruction moves
        if (IfHeader* header = block->preds[0]->As<IfHeader>()) header->ReplacePart(block, next);
        block->Bypass();
        block->RemoveAndUnlink();
        break;
      }
      for (IRInst* inst : next->insts) inst->block = block;
      block->insts.AppendList(next->insts);
      next->Bypass();
      next->RemoveAndUnlink();
    }
  }
}

// ---- Dominators. Only a loop's footer leads back in the layout, to the header that dominates it: what dominates a
// block is known when the walk comes there.

void IRCFG::BuildDominators() {
  uint32_t place = 0;
  for (Block* block : blocks) {
    block->domChildren.Clear();
    block->domFrontier.Clear();
    // Where several ways come together, we climb from their ends to what they have in common. All that is passed has
    // the block in its frontier, and isn't passed twice.
    auto climb = [block](Block*& from) {
      from->domFrontier.PushBack(block);
      from = from->idom;
    };
    auto passed = [block](Block* by) { return !by->domFrontier.empty() && by->domFrontier.back() == block; };
    Block* idom = nullptr;
    for (Block* pred : block->preds) {
      if (!pred->order || pred->IsLoopFooter()) continue;
      if (!idom) idom = pred;
      for (Block* way = pred; way != idom && !passed(way);) climb(idom->order > way->order ? idom : way);
    }
    block->idom = idom;
    block->order = idom || block->IsEntry() || block->IsSubrEntry() ? ++place : 0;
    if (!idom) continue;
    idom->domChildren.PushBack(block);
    if (!block->IsLoopFooter() || block->succs.empty()) continue;
    Block* header = block->succs[0];
    for (Block* way = block; way != header->idom; way = way->idom) way->domFrontier.PushBack(header);
  }
}

}  // namespace sc
