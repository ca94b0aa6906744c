// Blocks, edges and loops that no longer do anything.
#include "sc/opt/passes.h"
#include "sc/core/bitset.h"
#include "sc/core/inst_classes.h"

namespace sc {
namespace {

// Source i of each phi goes with pred i of the block. Callers look the index up and call this
// before they remove the edge, as the index is gone afterwards. Phis stand first in a block, so
// the loop can stop at the first other instruction.
void RemovePhiSources(SCBlock* block, int32_t i) {
  for (SCInst* phi : block->insts) {
    if (!phi->IsPhi()) break;
    phi->RemoveSrc(i);
  }
}

// A barrier at a block's start, which KeepOrderAtBarriers wants to find there.
bool BeginsWithBarrier(const SCBlock* block) {
  const SCInst* first = block->GetFirstInst();
  return first && first->opcode == op::FENCE && first->IsWorkGroupBarrier();
}

bool IsRegionEnd(const SCBlock* block) {
  return block->region && (block->region->exit == block || block->IsLoopLatch());
}

}  // namespace

// ---- Blocks in a row ----------------------------------------------------------------------------------

bool MergeNextBlock(SCBlock* block) {
  SCBlock* next = block->GetNextBlock();
  // Only a pair joined by a single edge can merge: a second pred of next would have to jump into
  // the middle of the result, and a second successor of block would have to leave from there.
  if (!next || next->preds.size() != 1 || next->preds[0] != block || block->succs.size() != 1) return false;
  if (!next->extraPreds.empty() || !block->extraSuccs.empty()) return false;
  const CFRegion* region = block->region;
  if (next->region != region || !region || region->entry == block || region->exit == next) return false;
  if ((block->flags ^ next->flags) & SCBlockDerivatives) return false;
  if (block->GetBranchInst() || (next->HasInsts() && next->GetFirstInst()->IsPhi())) return false;
  if (block->compiler()->IsSwitchOn(Switch::KeepOrderAtBarriers) &&
      (BeginsWithBarrier(block) || BeginsWithBarrier(next)))
    return false;

  // The dominator tree is patched by hand below, so it is as valid at the end as it was here, and
  // the flag is put back.
  const bool hadDominators = block->cfg->hasDominators;
  for (SCInst* inst : next->insts) inst->block = block;
  block->insts.AppendList(next->insts);
  block->succs.Clear();
  for (SCBlock* succ : next->succs) {
    // Phis in succ aren't touched, so block has to take the very place of next among the preds.
    succ->ReplacePred(next, block);
    block->succs.PushBack(succ);
  }
  for (SCBlock* succ : next->extraSuccs) {
    succ->ReplaceExtraPred(next, block);
    block->extraSuccs.PushBack(succ);
  }
  if (FuncRegion* callee = next->callee) block->SetCalleeRegion(callee, callee->GetCallingBlockIndex(next));
  // As the one successor, next was the only child of block in the tree, so its children move up as
  // a whole list.
  block->dom.child = next->dom.child;
  for (SCBlock* child = block->dom.child; child; child = child->dom.sibling) child->dom.parent = block;
  block->cfg->hasDominators = hadDominators;
  // The checks above don't rule out a latch, and the loop must not go on pointing at a block that
  // is unlinked.
  if (next->IsLoopLatch()) static_cast<WhileLoop*>(next->region)->latch = block;
  next->Unlink();
  return true;
}

// Stays on one block until nothing more fits: of a row A, B, C, block A takes in B and then C.
void MergeBlocks(Compiler* compiler) {
  for (SCBlock* block : compiler->cfg->blocks)
    while (MergeNextBlock(block)) continue;
}

// ---- Blocks that never run ----------------------------------------------------------------------------

namespace {

// A region that lost all its own blocks is no longer anyone's parent.
void ReparentRegions(SCCFG* cfg) {
  cfg->NewStamp();   // on regions that have blocks
  for (SCBlock* block : cfg->blocks)
    if (block->region) cfg->Visit(block->region);
  // Climbs past parents without blocks. If A holds B and B holds C, and only B is empty, C gets A
  // as its parent.
  for (SCBlock* block : cfg->blocks)
    if (CFRegion* region = block->region)
      while (region->parent && !cfg->IsVisited(region->parent)) region->parent = region->parent->parent;
}

}  // namespace

// The bits in reachable are indexed by block id. The result tells whether anything changed;
// dominators and loops are rebuilt only then.
bool RemoveUnreachableBlocks(SCCFG* cfg, const BitVector* reachable) {
  auto isReachable = [reachable](const SCBlock* block) { return reachable->TestBit(block->id); };
  cfg->NewStamp();   // on ifs that go one way only, which dissolve
  bool changed = false;
  for (SCBlock* block : cfg->blocks) {
    if (block->HasInsts() && block->GetFirstInst()->opcode == op::LITERAL_WORD) continue;   // data
    if (block->IsIfHeader() && isReachable(block))
      for (SCBlock* succ : block->succs) {
        if (isReachable(succ)) continue;
        // With one side dead there is nothing left to decide. The marked region is left by its
        // blocks as the walk comes to them, so the header has to stand before the others in the
        // list.
        if (SCInst* branch = block->GetBranchInst()) branch->Remove();
        cfg->Visit(block->region);
        changed = true;
        break;
      }
    while (block->region && cfg->IsVisited(block->region)) block->region = block->region->parent;
    if (block->region && !block->region->IsIf()) block->flags &= ~SCBlockDerivatives;
    if (isReachable(block)) continue;

    changed = true;
    while (!block->preds.empty()) block->preds[0]->RemoveEdge(block);
    while (!block->succs.empty()) {
      SCBlock* succ = block->succs[0];
      RemovePhiSources(succ, succ->GetPredIndex(block));
      block->RemoveEdge(succ);
    }
    while (!block->extraPreds.empty()) block->extraPreds[0]->RemoveExtraEdge(block);
    while (!block->extraSuccs.empty()) block->RemoveExtraEdge(block->extraSuccs[0]);
    block->ClearCalleeRegion();
    // From here on the block is empty and has no edges, but it may have to stay in the list: the
    // exit of an endless loop isn't reached, yet the loop's region still points at it.
    for (SCInst* inst : block->insts) inst->Remove();
    // Regions that still run keep their ends.
    if (IsRegionEnd(block) && isReachable(block->region->entry)) continue;
    if (block->IsFuncEntry()) block->region->Unlink();
    block->Unlink();
  }
  if (changed) {
    ReparentRegions(cfg);
    cfg->RebuildDominatorsAndLoops();
  }
  return changed;
}

// ---- Loops --------------------------------------------------------------------------------------------

void RemoveFakeLoopExits(Compiler* compiler) {
  for (SCBlock* header : compiler->cfg->blocks) {
    if (!header->IsLoopHeader()) continue;
    const SCInst* branch = header->GetBranchInst();
    if (branch && branch->IsInternal()) continue;
    SCBlock* exit = header->region->exit;
    // The exit needs another way in, or it would be cut off, and the header needs another way out.
    if (exit->preds.size() < 2 || header->succs.size() < 2) continue;
    SCBlock* way = header->succs[1];   // the exit, or an empty block in front of it
    SCBlock* last = way == exit ? header : way;
    if (!SCBlock::HasEdge(last, exit) || (way != exit && (way->preds.size() != 1 || way->succs.size() != 1)))
      continue;
    // The tree is built while the edge still exists, and then corrected by hand for the blocks
    // that the edge concerns.
    compiler->cfg->RebuildDominatorsAndLoops();
    RemovePhiSources(exit, exit->GetPredIndex(last));
    header->RemoveEdge(way);
    if (way != exit) {
      way->RemoveEdge(exit);
      header->RemoveDomChild(way);
      way->Unlink();
    }
    header->RemoveDomChild(exit);
    // Without the header's edge, exit hangs below the nearest block that dominates its remaining
    // preds, such as a block in the loop that breaks out.
    SCBlock::AddDomChild(compiler->cfg->FindCommonDominator(exit), exit);
    compiler->cfg->hasDominators = true;
  }
}

void RemoveEmptyLoops(Compiler* compiler) {
  // Headers are collected first because blocks are unlinked on the way. Working from the back
  // reaches an inner loop before the outer one, which may be empty once the inner one has gone.
  Vector<SCBlock*> headers(compiler->passArena());
  for (SCBlock* block : compiler->cfg->blocks)
    if (block->IsLoopHeader()) headers.PushBack(block);
  while (!headers.empty()) {   // inner loops first
    SCBlock* header = headers.PopBack();
    WhileLoop* loop = static_cast<WhileLoop*>(header->region);
    SCBlock *latch = loop->latch, *exit = loop->exit;
    auto isOnly = [header](const BlockList<SCBlock>& list) { return list.size() == 1 && list[0] == header; };
    // What passes is a header that goes either to the exit or through an empty latch back to
    // itself. A single instruction in one of the two, even a phi or a branch, keeps the loop.
    if (header->HasInsts() || header->succs.size() != 2 || header->preds.size() != 2 || latch->HasInsts() ||
        !isOnly(latch->preds) || !isOnly(latch->succs) || !SCBlock::HasEdge(header, exit))
      continue;
    // The comparison serves as the index: it is 1 if preds[0] is the latch and 0 otherwise, which
    // gives the pred outside the loop.
    SCBlock* before = header->preds[header->preds[0] == latch];
    before->ReplaceSucc(header, exit);
    exit->ReplacePred(header, before);
    header->RemoveDomChild(exit);
    before->RemoveDomChild(header);
    SCBlock::AddDomChild(before, exit);
    header->Unlink();
    latch->Unlink();
    exit->region = loop->parent;
    // The exit has to go first. In the other order before could swallow exit, which would then be
    // asked to merge after it was unlinked.
    MergeNextBlock(exit);
    MergeNextBlock(before);
  }
}

}  // namespace sc
