#include "sc/core/region.h"

#include "sc/core/cfg.h"

namespace sc {

WhileLoop* InnermostLoop(const CFRegion* region) {
  while (region && !region->IsWhileLoop()) region = region->parent;
  return static_cast<WhileLoop*>(const_cast<CFRegion*>(region));
}

uint32_t CFRegion::GetLoopValue() const {
  const WhileLoop* loop = InnermostLoop(this);
  return loop ? loop->depth : 0;
}

bool CFRegion::IsAncestorOf(const CFRegion* r) const {
  if (!r) return false;
  const CFRegion* at = this;
  while (at && at != r) at = at->parent;
  return at;
}

CFRegion::Markers CFRegion::FindMarkers() const {
  Markers found = {};
  for (SCInst* inst : entry->insts) {
    if (inst->opcode == op::FUNCTION_ENTRY) found.entry = inst;
    if (inst->opcode == op::RETURN_ADDRESS) found.returnAddress = inst;
  }
  for (SCInst* inst : exit->insts)
    if (inst->opcode == op::FUNCTION_EXIT) found.exit = inst;
  return found;
}

FuncRegion::FuncRegion(SCCFG* cfg, SCBlock* entryBlock, SCBlock* exitBlock)
    : SESERegion(entryBlock, exitBlock, Func), callingBlocks(cfg->compiler->compileArena()) {}

// ---- Copies -------------------------------------------------------------------------------------------

CFRegion* CFRegion::Clone(const SCBlockMap& blockMap) const {
  SCBlock* newEntry = blockMap.Lookup(entry);
  SCBlock* newExit = blockMap.Lookup(exit);
  if (IsFunc()) return nullptr;
  Arena* arena = entry->compiler()->compileArena();
  CFRegion* copy = nullptr;
  switch (regionKind) {
    case If: copy = new (arena) IfThenElse(newEntry, newExit); break;
    case IfBreak: copy = new (arena) IfWithBreak(newEntry, newExit); break;
    case While: {
      SCBlock* latch = blockMap.Lookup(static_cast<const WhileLoop*>(this)->latch);
      WhileLoop* loop = new (arena) WhileLoop(newEntry, newExit, latch);
      loop->depth = GetLoopValue();
      latch->region = loop;
      copy = loop;
      break;
    }
    default: copy = new (arena) SESERegion(newEntry, newExit);
  }
  newEntry->region = newExit->region = copy;
  return copy;
}

CFRegion* CFRegion::GetMappedRegion(const SCBlockMap& blockMap) const {
  SCBlock* block = blockMap.Lookup(entry);
  return block ? block->region : nullptr;
}

SCBlock* SCBlock::Clone(SCBlockMap& blockMap, SCOperandMap& operandMap) const {
  Arena* arena = compiler()->compileArena();
  SCBlock* copy = new (compiler()->blockArena()) SCBlock(cfg);
  copy->origin = origin;
  copy->flags = flags & SCBlockDerivatives;
  for (SCInst* inst : insts) {
    SCInst* other = inst->CloneWithNewRegisters(arena);
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) {
      SCOperand* dst = inst->GetDst(i);
      if (dst && !operandMap.Contains(dst)) operandMap.InsertPair(dst, other->GetDst(i));
    }
    copy->Append(other);
  }
  SCBlock* self = const_cast<SCBlock*>(this);
  if (!blockMap.Contains(self)) blockMap.InsertPair(self, copy);
  return copy;
}

namespace {

// One more call of the function, with the arguments of the call in `original`.
void CloneCall(SCBlock* original, SCBlock* copy, const SCOperandMap& operandMap) {
  FuncRegion* function = original->callee;
  int32_t call = function->GetCallingBlockIndex(original);
  copy->SetCalleeRegion(function, -1);
  for (SCInst* phi : function->entry->insts) {
    if (!phi->IsPhi()) break;
    const SCSource source = phi->src(call);
    SCOperand* now = source.opnd ? operandMap.Lookup(source.opnd) : nullptr;
    uint32_t i = phi->GetSrcCount();
    phi->SetSrc(i, now ? now : source.opnd);
    phi->SetSrcSublocField(i, source.subloc);
    phi->SetSrcSize(i, source.size);
  }
}

// Where code goes that follows a block.
CFRegion* RegionBehind(const SCBlock* block) {
  CFRegion* region = block->region;
  return region && region->IsSESE() && region->exit == block && region->parent ? region->parent : region;
}

}  // namespace

void SCCFG::CloneBlocks(const Vector<SCBlock*>& list, SCBlock* at, SCBlock* first, SCBlock* last,
                        SCBlockMap& blockMap, SCOperandMap& operandMap) {
  SCBlock* placed = at;
  for (SCBlock* block : list) {
    SCBlock* copy = block->Clone(blockMap, operandMap);
    copy->id = blockCount++;
    copy->LinkAfter(placed);
    placed = copy;
  }
  CFRegion* around = RegionBehind(at);
  auto mapped = [&](const CFRegion* region) {
    CFRegion* copy = region ? region->GetMappedRegion(blockMap) : nullptr;
    return copy ? copy : around;
  };
  for (SCBlock* block : list) {
    SCBlock* copy = blockMap.Lookup(block);
    for (SCBlock* pred : block->preds)
      if (SCBlock* from = blockMap.Lookup(pred)) from->AddEdge(copy);
    copy->RenameSources(operandMap);
    if (CFRegion* region = block->region) {
      CFRegion* own = region->entry == block ? region->Clone(blockMap) : nullptr;   // none of a function's
      if (own) own->parent = mapped(region->parent);
      else copy->region = mapped(region);
    }
    if (block->callee) CloneCall(block, copy, operandMap);
  }
  SCBlock* next = at->GetSuccessor(0);
  SCBlock *newFirst = blockMap.Lookup(first), *newLast = blockMap.Lookup(last);
  at->ReplaceSucc(next, newFirst);
  newFirst->preds.PushBack(at);
  next->ReplacePred(at, newLast);
  newLast->succs.PushBack(next);
  hasDominators = false;
}

// ---- New ones -----------------------------------------------------------------------------------------

namespace {

// A chain of `count` new blocks on the way into the code at `inst`, or behind `block`.
struct Chain {
  SCBlock* blocks[4];
  SCBlock* next;        // the code behind it
  CFRegion* parent;     // that the new region belongs to

  Chain(SCCFG* cfg, SCBlock* block, SCInst* inst, uint32_t count) : next(cfg->SplitBlockAt(block, inst)) {
    SCBlock* last = next->GetPredecessor(0);
    for (uint32_t i = 0; i < count; ++i) last = blocks[i] = SCBlock::SplitEdge(last, next, true);
    parent = next->region;
    if (parent && parent->entry == next && parent->parent) parent = parent->parent;
  }
  template <class T>
  T* Hold(T* region, uint32_t count, CFRegion* around) {
    region->parent = around;
    for (uint32_t i = 0; i < count; ++i) blocks[i]->region = region;
    return region;
  }
};

void MoveDomChild(SCBlock* from, SCBlock* to, SCBlock* child) {
  from->RemoveDomChild(child);
  SCBlock::AddDomChild(to, child);
}

}  // namespace

IfThenElse* SCCFG::CreateIfThenElse(SCBlock* block, SCInst* inst) {
  Chain chain(this, block, inst, 4);
  SCBlock *header = chain.blocks[0], *then = chain.blocks[1], *other = chain.blocks[2],
          *join = chain.blocks[3];
  then->RemoveEdge(other);
  other->RemoveEdge(join);
  header->AddEdge(other);
  then->AddEdge(join);
  other->AddEdge(join);
  MoveDomChild(other, header, join);
  MoveDomChild(then, header, other);
  return chain.Hold(new (compiler->compileArena()) IfThenElse(header, join), 4, chain.parent);
}

IfWithBreak* SCCFG::CreateIfWithBreak(WhileLoop* loop, SCBlock* block) {
  Chain chain(this, block, nullptr, 3);
  SCBlock *header = chain.blocks[0], *leave = chain.blocks[1], *join = chain.blocks[2];
  leave->RemoveEdge(join);
  leave->AddEdge(loop->exit);
  header->AddEdge(join);
  MoveDomChild(leave, header, join);
  if (!loop->exit->dom.parent && loop->exit->preds.size() == 1) SCBlock::AddDomChild(leave, loop->exit);
  return chain.Hold(new (compiler->compileArena()) IfWithBreak(header, join), 3, loop);
}

WhileLoop* SCCFG::CreateWhileLoop(SCBlock* block, SCInst* inst, bool withExitEdge) {
  uint32_t depth = block->GetLoopValue() + 1;
  Chain chain(this, block, inst, 4);
  SCBlock *header = chain.blocks[0], *latch = chain.blocks[2], *exit = chain.blocks[3];
  latch->RemoveEdge(exit);
  latch->AddEdge(header);
  latch->RemoveDomChild(exit);
  if (withExitEdge) {
    header->AddEdge(exit);
    SCBlock::AddDomChild(header, exit);
  }
  WhileLoop* loop = new (compiler->compileArena()) WhileLoop(header, exit, latch);
  loop->depth = depth;
  return chain.Hold(loop, 4, chain.parent);
}

}  // namespace sc
