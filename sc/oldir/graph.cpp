// The old IR's graph: what can't run goes, blocks in a row become one, and dominators.
#include "sc/oldir/ircfg.h"

namespace sc {

// ---- Clean-up

void IRCFG::RemoveUnreachableBlocks() {
  Vector<Block*> reached(arena), stack(arena);
  Vector<uint8_t> seen(arena);
  seen.Resize(nextBlockId);
  auto visit = [&](Block* block) {
    if (seen[block->id]) return;
    seen[block->id] = 1;
    stack.PushBack(block);
  };
  visit(entryBlock);
  while (!stack.empty()) {
    Block* block = stack.PopBack();
    for (Block* succ : block->succs) visit(succ);
    if (const CallBlock* call = block->As<CallBlock>()) visit(call->callee);
  }

  for (Block* block : blocks) {
    // Partners stay: an if whose parts both end in jumps keeps its footer, a loop that nobody repeats its own.
    if (seen[block->id] || block == exitBlock) continue;
    const bool isPartner = (block->IsIfFooter() && seen[block->As<IfFooter>()->header->id]) ||
                           (block->IsLoopFooter() && seen[block->As<LoopFooter>()->header->id]) ||
                           (block->IsPostLoopFooter() && seen[block->As<PostLoopFooter>()->header->id]) ||
                           (block->IsSubrExit() && seen[block->As<SubrExitBlock>()->entry->id]);
    while (!block->succs.empty()) Block::RemoveEdge(block, block->succs[0]);
    if (isPartner) continue;
    for (IRInst* inst : block->insts) {
      if (inst->dst().reg) inst->dst().reg->RemoveDef(inst);
      inst->Remove();
    }
    if (ContinueBlock* jump = block->As<ContinueBlock>()) --jump->loop->continueCount;
    if (BreakBlock* jump = block->As<BreakBlock>()) --jump->loop->breakCount;
    block->preds.Clear();
    block->RemoveAndUnlink();
  }
}

void IRCFG::CleanUpBlocks() {
  auto plainBetween = [this](Block* from, Block* to) {
    Block* middle = new (arena) Block(compiler);
    middle->nestingLevel = (from->IsIfHeader() || from->IsLoopHeader() ? to : from)->nestingLevel;
    from->SplitEdge(to, middle);
    if (IfHeader* header = from->As<IfHeader>()) (header->thenBlock == to ? header->thenBlock : header->elseBlock) = middle;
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
      for (IRInst* inst : next->insts) inst->block = block;
      block->insts.AppendList(next->insts);
      next->Bypass();
      next->RemoveAndUnlink();
    }
  }
}

Block* IRCFG::MakePlain(Block* block) {
  Block* plain = new (arena) Block(compiler);
  plain->nestingLevel = block->nestingLevel;
  InsertBlockBefore(block, plain);
  for (IRInst* inst : block->insts) inst->block = plain;
  plain->insts.AppendList(block->insts);
  for (Block* pred : block->preds) {
    pred->succs[pred->GetSuccIndex(block)] = plain;
    plain->preds.PushBack(pred);
  }
  for (Block* succ : block->succs) {
    succ->preds[succ->GetPredIndex(block)] = plain;
    plain->succs.PushBack(succ);
  }
  block->preds.Clear();
  block->succs.Clear();
  block->RemoveAndUnlink();
  return plain;
}

// ---- Dominators, by the common ancestors of predecessors until nothing changes: in structured code, at once

void IRCFG::BuildDominators() {
  Vector<Block*> postOrder(arena), stack(arena);
  Vector<uint32_t> next(arena);                      // successors visited, by place in the stack
  for (Block* block : blocks) {
    block->order = 0;
    block->idom = nullptr;
    block->domChildren.Clear();
    block->domFrontier.Clear();
  }
  auto walk = [&](Block* root) {
    root->order = ~0u;
    stack.PushBack(root);
    next.PushBack(0);
    while (!stack.empty()) {
      Block* block = stack.back();
      if (next.back() == block->succs.size()) {
        postOrder.PushBack(block);
        stack.PopBack();
        next.PopBack();
      } else if (Block* succ = block->succs[next.back()++]; !succ->order) {
        succ->order = ~0u;
        stack.PushBack(succ);
        next.PushBack(0);
      }
    }
  };
  for (SubrEntryBlock* subroutine : subroutines)
    if (!subroutine->removed) walk(subroutine);
  walk(entryBlock);

  const uint32_t count = postOrder.size();
  for (uint32_t i = 0; i < count; ++i) postOrder[i]->order = count - i;
  auto common = [](Block* a, Block* b) {
    while (a != b) {
      while (a->order > b->order) a = a->idom;
      while (b->order > a->order) b = b->idom;
    }
    return a;
  };
  for (bool changed = true; changed;) {
    changed = false;
    for (uint32_t i = count; i-- > 0;) {
      Block* block = postOrder[i];
      Block* idom = nullptr;
      for (Block* pred : block->preds)
        if (pred->order && (pred->idom || pred->IsEntry() || pred->IsSubrEntry())) idom = idom ? common(idom, pred) : pred;
      if (idom != block->idom) block->idom = idom, changed = true;
    }
  }
  for (uint32_t i = count; i-- > 0;) {
    Block* block = postOrder[i];
    if (block->idom) block->idom->domChildren.PushBack(block);
    if (block->preds.size() < 2) continue;
    for (Block* pred : block->preds)
      for (Block* runner = pred; runner && runner->order && runner != block->idom; runner = runner->idom)
        if (runner->domFrontier.IndexOf(block) < 0) runner->domFrontier.PushBack(block);
  }
}

}  // namespace sc
