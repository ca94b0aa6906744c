// Blocks that never run, and those that follow each other anyway.
#include "sc/core/bitset.h"
#include "sc/core/cfg.h"
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"

namespace sc {
namespace {

// A barrier at a block's start, which KeepOrderAtBarriers wants to find there.
bool BeginsWithBarrier(const SCBlock* block) {
  const SCInst* first = block->GetFirstInst();
  return first && first->opcode == op::FENCE && first->IsWorkGroupBarrier();
}

// A region that lost all its own blocks is no longer anyone's parent.
void ReparentRegions(SCCFG* cfg) {
  cfg->NewStamp();   // on regions that have blocks
  for (SCBlock* block : cfg->blocks)
    if (block->region) cfg->Visit(block->region);
  // Climbs past regions without blocks, among them the ifs that RemoveUnreachableBlocks dissolved.
  // A function ends the climb even if it has no block of its own.
  for (SCBlock* block : cfg->blocks)
    if (CFRegion* region = block->region)
      while (region->parent && !region->parent->IsFunc() && !cfg->IsVisited(region->parent))
        region->parent = region->parent->parent;
}

bool IsRegionEnd(const SCBlock* block) {
  return block->region && (block->region->exit == block || block->IsLoopLatch());
}

}  // namespace

bool SCCFG::RemoveUnreachableBlocks(const BitVector* reachable) {
  auto isReachable = [reachable](const SCBlock* block) { return reachable->TestBit(block->id); };
  NewStamp();   // on ifs that go one way only, which dissolve
  bool changed = false;
  for (SCBlock* block : blocks) {
    if (block->HasInsts() && block->GetFirstInst()->opcode == op::LITERAL_WORD) continue;   // data
    if (block->IsIfHeader() && isReachable(block))
      for (SCBlock* succ : block->succs) {
        // One dead side is enough: the branch has nothing left to choose, and the if is marked so
        // that its blocks move to the region around it.
        if (isReachable(succ)) continue;
        if (SCInst* branch = block->GetBranchInst()) branch->Remove();
        Visit(block->region);
        changed = true;
        break;
      }
    while (block->region && IsVisited(block->region)) block->region = block->region->parent;
    if (block->region && !block->region->IsIf()) block->flags &= ~SCBlockDerivatives;
    if (isReachable(block)) continue;

    changed = true;
    // The block is emptied even if it stays as a region's end, such as the latch of a loop that
    // always breaks: no edge then leads to or from it.
    block->RemoveAllEdges();
    block->ClearCalleeRegion();
    for (SCInst* inst : block->insts) inst->Remove();
    // Regions that still run keep their ends.
    if (IsRegionEnd(block) && isReachable(block->region->entry)) continue;
    if (block->IsFuncEntry()) block->region->Unlink();
    block->Unlink();
  }
  if (changed) {
    // Must wait until the walk is over, since it takes a new stamp, which ends the marks on
    // dissolved ifs.
    ReparentRegions(this);
    RebuildDominatorsAndLoops();
  }
  return changed;
}

// Takes in at most one block a call: in a chain a, b, c, a second call on a brings in c.
bool SCBlock::MergeNextBlock() {
  SCBlock* next = GetNextBlock();
  if (!next || next->preds.size() != 1 || next->preds[0] != this || succs.size() != 1) return false;
  if (!next->extraPreds.empty() || !extraSuccs.empty()) return false;
  if (next->region != region || !region || region->entry == this || region->exit == next) return false;
  // Only this block's flags survive, so the two must agree here.
  if ((flags ^ next->flags) & SCBlockDerivatives) return false;
  if (GetBranchInst() || (next->HasInsts() && next->GetFirstInst()->IsPhi())) return false;
  if (compiler()->IsSwitchOn(Switch::KeepOrderAtBarriers) && (BeginsWithBarrier(this) || BeginsWithBarrier(next)))
    return false;

  // The tree is mended by hand below, so its state from before the edge edits is put back
  // afterwards.
  const bool hadDominators = cfg->hasDominators;
  for (SCInst* inst : next->insts) inst->block = this;
  insts.AppendList(next->insts);
  succs.Clear();
  for (SCBlock* succ : next->succs) {
    succ->ReplacePred(next, this);
    succs.PushBack(succ);
  }
  for (SCBlock* succ : next->extraSuccs) {
    succ->ReplaceExtraPred(next, this);
    extraSuccs.PushBack(succ);
  }
  // The index is looked up while next still stands in the list; the entry's phis count by it.
  if (FuncRegion* function = next->callee) SetCalleeRegion(function, function->GetCallingBlockIndex(next));
  // Next was the only child here, as every way onwards led through it; its children move up one
  // level.
  dom.child = next->dom.child;
  for (SCBlock* child = dom.child; child; child = child->dom.sibling) child->dom.parent = this;
  cfg->hasDominators = hadDominators;
  // Both blocks have the same region, so the latch stays inside its loop.
  if (next->IsLoopLatch()) static_cast<WhileLoop*>(next->region)->latch = this;
  next->Unlink();
  return true;
}

}  // namespace sc
