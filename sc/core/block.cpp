#include "sc/core/block.h"

#include <utility>

#include "sc/core/cfg.h"

namespace sc {

SCBlock::SCBlock(SCCFG* graph) : cfg(graph), id(graph->blockCount) {}

Compiler* SCBlock::compiler() const { return cfg->compiler; }
Arena* SCBlock::arena() const { return cfg->compiler->blockArena(); }

// ---- Placing an instruction ---------------------------------------------------------------------------

namespace {
SCInst* Placed(SCBlock* block, SCInst* inst) {
  inst->StandIn(block);
  return inst;
}
}  // namespace

void SCBlock::Append(SCInst* inst) { insts.Append(Placed(this, inst)); }
void SCBlock::Prepend(SCInst* inst) { insts.Prepend(Placed(this, inst)); }
void SCBlock::InsertAfter(SCInst* after, SCInst* inst) { Placed(this, inst)->LinkAfter(after); }
void SCBlock::InsertBefore(SCInst* before, SCInst* inst) { Placed(this, inst)->LinkBefore(before); }

void SCBlock::InsertAfterPhis(SCInst* inst) {
  const SCInst* last = GetLastInst();  // a phi, while all of them are made
  SCInst* first = last && last->IsPhi() ? nullptr : GetFirstNonPhi();
  first ? InsertBefore(first, inst) : Append(inst);
}

void SCBlock::InsertAfterPhisAndMarkers(SCInst* inst) {
  for (SCInst* at : insts)
    if (!at->IsPhiOrMarker()) return InsertBefore(at, inst);
  Append(inst);
}

void SCBlock::InsertBeforeTerminators(SCInst* inst) {
  for (SCInst* at = GetLastInst(); at; at = at->GetPrevInst())
    if (!at->IsTerminatorLike()) return InsertAfter(at, inst);
  Prepend(inst);
}

void SCBlock::InsertBeforeBranch(SCInst* inst) {
  SCInst* branch = GetBranchInst();
  branch ? InsertBefore(branch, inst) : Append(inst);
}

SCInst* SCBlock::GetBranchInst() const {
  SCInst* last = GetLastInst();
  return last && last->IsControlFlow() ? last : nullptr;
}

SCInst* SCBlock::GetFirstNonPhi() const {
  for (SCInst* inst : insts)
    if (!inst->IsPhi()) return inst;
  return nullptr;
}

void SCBlock::RemovePhiSources(int32_t i) {
  for (SCInst* phi : insts) {
    if (!phi->IsPhi()) break;
    phi->RemoveSrc(i);
  }
}

void SCBlock::RenameSources(const SCOperandMap& operandMap) {
  for (SCInst* inst : insts)
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      SCOperand* operand = inst->GetSrc(i);
      if (!operand || operand->IsConstant()) continue;
      if (SCOperand* now = operandMap.Lookup(operand)) inst->ReplaceSrcOperand(i, now);
    }
}

// ---- Edges --------------------------------------------------------------------------------------------

namespace {
using Edges = BlockList<SCBlock>;

void Add(Edges& succs, SCBlock* to, Edges& preds, SCBlock* from) {
  if (preds.IndexOf(from) >= 0) return;
  succs.PushBack(to);
  preds.PushBack(from);
}
void Drop(Edges& list, SCBlock* block) {
  int32_t i = list.IndexOf(block);
  if (i >= 0) list.RemoveAt(i);
}
void Replace(Edges& list, SCBlock* old, SCBlock* now) {
  int32_t i = list.IndexOf(old);
  if (i >= 0) list[i] = now;
}
}  // namespace

void SCBlock::AddEdge(SCBlock* to) {
  Add(succs, to, to->preds, this);
  cfg->hasDominators = false;
}
void SCBlock::AddExtraEdge(SCBlock* to) { Add(extraSuccs, to, to->extraPreds, this); }

void SCBlock::RemoveEdge(SCBlock* to) {
  Drop(succs, to);
  Drop(to->preds, this);
  cfg->hasDominators = false;
}
void SCBlock::RemoveExtraEdge(SCBlock* to) {
  Drop(extraSuccs, to);
  Drop(to->extraPreds, this);
}

void SCBlock::RemoveAllEdges() {
  while (!preds.empty()) preds[0]->RemoveEdge(this);
  while (!succs.empty()) {
    SCBlock* succ = succs[0];
    succ->RemovePhiSources(succ->GetPredIndex(this));
    RemoveEdge(succ);
  }
  while (!extraPreds.empty()) extraPreds[0]->RemoveExtraEdge(this);
  while (!extraSuccs.empty()) RemoveExtraEdge(extraSuccs[0]);
}

void SCBlock::ReplacePred(SCBlock* old, SCBlock* now) {
  Replace(preds, old, now);
  cfg->hasDominators = false;
}
void SCBlock::ReplaceSucc(SCBlock* old, SCBlock* now) {
  Replace(succs, old, now);
  cfg->hasDominators = false;
}
void SCBlock::ReplaceExtraPred(SCBlock* old, SCBlock* now) { Replace(extraPreds, old, now); }

void SCBlock::SwapFirstPreds() {
  SCBlock* first = preds[0];
  preds[0] = preds[1];
  preds[1] = first;
}

void SCBlock::SwapPredsUnlessDominated(const SCBlock* dom, SCBlock*& x, SCBlock*& y) {
  if (dom->Dominates(x)) return;
  std::swap(x, y);
  SwapFirstPreds();
  for (SCInst* phi : insts) {
    if (!phi->IsPhi()) break;
    const SCSource first = phi->src(0);
    SCOperand constant = *first.opnd;  // the phi's own, which the next line overwrites
    phi->CopySrcFrom(0, 1, phi);
    phi->SetSrcFull(1, constant.IsImm() ? &constant : first.opnd, first.subloc, first.size);
  }
}

// ---- Dominators ---------------------------------------------------------------------------------------

SCBlock::TreeLinks& SCBlock::Links(Tree tree) {
  if (tree == Dom) return dom;
  if (!postDom) postDom = arena()->MallocArray<TreeLinks>(1);
  return *postDom;
}

namespace {
void AddChild(SCBlock::Tree tree, SCBlock* parent, SCBlock* child) {
  child->Links(tree).parent = parent;
  if (!parent) return;
  child->Links(tree).sibling = nullptr;
  SCBlock** last = &parent->Links(tree).child;
  while (*last) last = &(*last)->Links(tree).sibling;
  *last = child;
}
}  // namespace

void SCBlock::AddDomChild(SCBlock* parent, SCBlock* child) { AddChild(Dom, parent, child); }

void SCBlock::RemoveDomChild(SCBlock* child) {
  for (SCBlock** at = &dom.child; *at; at = &(*at)->dom.sibling)
    if (*at == child) {
      *at = child->dom.sibling;
      child->dom.sibling = nullptr;
      child->dom.parent = nullptr;
      return;
    }
}

namespace {
// `block` goes on the tree's link between two blocks, if there is one.
void AddBetween(SCBlock::Tree tree, SCBlock* parent, SCBlock* child, SCBlock* block) {
  if (tree != SCBlock::Dom && !(parent->postDom && child->postDom)) return;
  SCBlock::TreeLinks& below = child->Links(tree);
  if (below.parent != parent) {
    if (below.parent && parent->Links(tree).parent) AddChild(tree, parent, block);
    return;
  }
  SCBlock** at = &parent->Links(tree).child;
  while (*at != child) at = &(*at)->Links(tree).sibling;
  *at = block;
  block->Links(tree) = {parent, child, below.sibling};
  below.parent = block;
  below.sibling = nullptr;
}
}  // namespace

SCBlock* SCBlock::SplitEdge(SCBlock* from, SCBlock* to, bool afterFrom) {
  const bool keepsDominators = from->cfg->hasDominators && to->preds.size() == 1;
  SCBlock* block = afterFrom ? from->cfg->NewBlockAfter(from) : from->cfg->NewBlockBefore(to);
  block->origin = from->origin;
  block->preds.PushBack(from);
  block->succs.PushBack(to);
  from->ReplaceSucc(to, block);
  to->ReplacePred(from, block);
  AddBetween(Dom, from, to, block);
  AddBetween(PostDom, to, from, block);
  from->cfg->hasDominators = keepsDominators;
  return block;
}

bool SCBlock::Dominates(const SCBlock* other) const {
  while (other && other != this) other = other->dom.parent;
  return other;
}

SCBlock* SCBlock::GetControlHeader() const {
  for (SCBlock* d = dom.parent; d;) {
    if (d->IsIfHeader() || d->IsLoopHeader()) return d;
    // What was left before this block doesn't decide about it: skip the whole construct.
    d = (d->IsIfJoin() || d->IsLoopExit() ? d->region->entry : d)->dom.parent;
  }
  return nullptr;
}

// ---- Regions ------------------------------------------------------------------------------------------

bool SCBlock::IsInRegion(const CFRegion* r) const { return region && region->IsAncestorOf(r); }

FuncRegion* SCBlock::GetFuncRegion() const {
  CFRegion* r = region;
  while (r && !r->IsFunc()) r = r->parent;
  return static_cast<FuncRegion*>(r);
}

WhileLoop* SCBlock::GetInnermostLoop() const { return InnermostLoop(region); }

bool SCBlock::IsBehindLoopOf(const SCBlock* other) const {
  const WhileLoop* loop = other == this ? nullptr : other->GetInnermostLoop();
  return loop && (this == loop->exit || !IsInRegion(loop));
}

uint32_t SCBlock::GetLoopValue() const { return region ? region->GetLoopValue() : 0; }

bool SCBlock::IsIfHeader() const { return region && region->IsIf() && region->entry == this; }
bool SCBlock::IsIfJoin() const { return region && region->IsIf() && region->exit == this; }
namespace {
const WhileLoop* LoopOf(const SCBlock* block) {
  return block->region && block->region->IsWhileLoop() ? static_cast<const WhileLoop*>(block->region)
                                                       : nullptr;
}
}  // namespace

bool SCBlock::IsLoopHeader() const { return LoopOf(this) && region->entry == this; }
bool SCBlock::IsLoopLatch() const { return LoopOf(this) && LoopOf(this)->latch == this; }
bool SCBlock::IsLoopExit() const { return LoopOf(this) && region->exit == this; }

bool SCBlock::IsLoopExitingBlock() const {
  if (preds.size() != 1 || preds[0]->IsLoopHeader()) return false;
  for (const SCBlock* succ : succs)
    if (succ->IsLoopExit()) return true;
  return false;
}

bool SCBlock::BranchesToLoopLatch() const {
  for (const SCBlock* succ : succs)
    if (succ->IsLoopLatch()) return true;
  return false;
}

bool SCBlock::IsFuncEntry() const { return region && region->IsFunc() && region->entry == this; }
bool SCBlock::IsFuncExit() const { return region && region->IsFunc() && region->exit == this; }
bool SCBlock::IsMainEntry() const { return IsFuncEntry() && static_cast<const FuncRegion*>(region)->isMain; }
bool SCBlock::IsMainExit() const { return IsFuncExit() && static_cast<const FuncRegion*>(region)->isMain; }

void SCBlock::SetCalleeRegion(FuncRegion* function, int32_t index) {
  callee = function;
  if (index == -1) function->callingBlocks.PushBack(this); else function->SetCallingBlock(index, this);
}

void SCBlock::ClearCalleeRegion() {
  if (!callee) return;
  int32_t i = callee->callingBlocks.IndexOf(this);
  if (i < 0) return;
  callee->callingBlocks.RemoveAt(i);
  for (SCInst* phi : callee->entry->insts) {
    if (!phi->IsPhi()) break;
    if (uint32_t(i) < phi->GetSrcCount()) phi->RemoveSrc(i);
  }
  callee = nullptr;
}

}  // namespace sc
