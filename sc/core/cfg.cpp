#include "sc/core/cfg.h"

#include "sc/core/dbg_map.h"
#include "sc/core/object_descriptor.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"

namespace sc {

SCCFG::SCCFG(Compiler* owner)
    : compiler(owner),
      objectDescriptors(owner->compileArena()),
      scratchGlobals(owner->compileArena()) {
  if (!owner->IsSwitchOn(Switch::CallStack)) pipelineFlags |= NoCallStack;
  scratch = CreateScratchGlobalDescriptor();
  BeginScratch();
}

// ---- Blocks -------------------------------------------------------------------------------------------

SCBlock* SCCFG::NewBlock() {
  SCBlock* block = new (compiler->blockArena()) SCBlock(this);
  ++blockCount;
  blocks.Append(block);
  return block;
}

SCBlock* SCCFG::NewBlockAfter(SCBlock* at) {
  SCBlock* block = NewBlock();
  MoveBlockAfter(block, at);
  return block;
}

SCBlock* SCCFG::NewBlockBefore(SCBlock* at) {
  SCBlock* block = NewBlock();
  MoveBlockBefore(block, at);
  return block;
}

void SCCFG::MoveBlockAfter(SCBlock* block, SCBlock* other) {
  block->Unlink();
  block->LinkAfter(other);
}

void SCCFG::MoveBlockBefore(SCBlock* block, SCBlock* other) {
  block->Unlink();
  block->LinkBefore(other);
}

SCBlock* SCCFG::SplitBlockAt(SCBlock* block, SCInst* inst) {
  // Is there such a block already?
  auto isOnlyWay = [](SCBlock* from, SCBlock* to) {
    return from->succs.size() == 1 && to->preds.size() == 1;
  };
  if (!inst && block->succs.size() == 1 && isOnlyWay(block, block->succs[0])) return block->succs[0];
  if (inst && inst == block->GetFirstInst() && block->preds.size() == 1 && isOnlyWay(block->preds[0], block))
    return block;

  SCBlock* tail = NewBlockAfter(block);
  const SCInst* first = inst ? inst : block->GetLastInst();
  tail->origin = first ? first->origin : block->origin;
  tail->flags = block->flags & SCBlockDerivatives;
  for (SCBlock* succ : block->succs) {
    tail->succs.PushBack(succ);
    succ->ReplacePred(block, tail);
  }
  block->succs.Clear();
  block->AddEdge(tail);
  for (SCBlock* succ : block->extraSuccs) {
    tail->extraSuccs.PushBack(succ);
    succ->ReplaceExtraPred(block, tail);
  }
  block->extraSuccs.Clear();

  tail->dom = {block, block->dom.child, nullptr};
  for (SCBlock* child = tail->dom.child; child; child = child->dom.sibling) child->dom.parent = tail;
  block->dom.child = tail;

  if (FuncRegion* callee = block->callee) {   // the call ends the block; its place is that of the phis' sources
    tail->SetCalleeRegion(callee, callee->GetCallingBlockIndex(block));
    block->callee = nullptr;
  }

  // What decides where to go moves along; what is reached from several sides stays.
  CFRegion* region = tail->region = block->region;
  if (region) {
    bool isEntry = region->entry == block, isExit = region->exit == block;
    if (isEntry && region->IsIf()) {
      block->region = region->parent;
      region->entry = tail;
    }
    if (isExit && (region->IsIf() || region->IsWhileLoop()))
      tail->region = region->parent;
    else if (isExit) region->exit = tail;
    if (region->IsWhileLoop() && static_cast<WhileLoop*>(region)->latch == block)
      static_cast<WhileLoop*>(region)->latch = tail;
  }

  for (SCInst* moved = inst; moved;) {
    SCInst* next = moved->GetNextInst();
    moved->Unlink();
    tail->Append(moved);
    moved = next;
  }
  return tail;
}

void SCCFG::MoveBlockChain(const Vector<SCBlock*>& list, SCBlock* at, SCBlock* head, SCBlock* tail) {
  CFRegion* region = at->region;
  if (region && region->IsSESE() && region->exit == at) region = region->parent;
  CFRegion* old = head->region;
  if (old && old->entry == head && old->parent) old = old->parent;
  // before → head, tail → behind and at → next become before → behind, at → head and tail → next, each end in place.
  SCBlock *before = head->preds[0], *behind = tail->succs[0], *next = at->succs[0];
  assert(at != before);
  before->ReplaceSucc(head, behind);
  behind->ReplacePred(tail, before);
  at->ReplaceSucc(next, head);
  head->ReplacePred(before, at);
  tail->ReplaceSucc(behind, next);
  next->ReplacePred(at, tail);
  head->MoveRangeAfter(tail, at);
  for (SCBlock* block : list) {
    CFRegion* own = block->region;
    if (own == old) block->region = region;
    else if (own->entry == block && own->parent == old) own->parent = region;   // moves as a whole
  }
}

// ---- Numbers ------------------------------------------------------------------------------------------

void SCCFG::NumberDensely() {
  if (compiler->debugMap) {
    Vector<int32_t> newIds(compiler->passArena());
    newIds.Resize(compiler->nextInstId);
    for (int32_t& id : newIds) id = -1;
    int32_t next = 0;
    for (SCBlock* block : blocks)
      for (SCInst* inst : block->insts) newIds[inst->id] = next++;
    compiler->debugMap->Renumber(newIds);
  }
  blockCount = compiler->nextInstId = 0;
  for (SCBlock* block : blocks) block->id = blockCount++;
  for (SCBlock* block : blocks)
    for (SCInst* inst : block->insts) {
      inst->id = compiler->nextInstId++;
      if (!inst->IsControlFlow()) continue;
      for (const SCSource& source : inst->srcs())  // branches name the number of the block that they lead to
        if (source.opnd && source.opnd->kind == kind::Block && source.opnd->block)
          source.opnd->reg = source.opnd->block->id;
    }
}

// ---- Walks --------------------------------------------------------------------------------------------

uint32_t SCCFG::CollectPostOrder(bool extraEdges, SCBlock* start, SCBlock* stop, Vector<SCBlock*>& out) {
  struct Step {
    SCBlock* block;
    uint32_t next;   // edges before it lead to visited blocks
  };
  constexpr uint32_t kAllVisited = ~0u;  // then the block itself isn't looked at again
  NewStamp();
  Vector<Step> stack(compiler->passArena());
  auto enter = [&](SCBlock* block) { return Visit(block) && (stack.PushBack({block, 0}), true); };
  uint32_t size = out.size();
  enter(start);
  while (!stack.empty()) {
    const Step step = stack.back();
    if (step.next != kAllVisited && step.block != stop) {
      const BlockList<SCBlock>&succs = step.block->succs, &extra = step.block->extraSuccs;
      const uint32_t top = stack.size() - 1, count = succs.size() + (extraEdges ? extra.size() : 0);
      uint32_t next = step.next;
      while (next < count && !enter(next < succs.size() ? succs[next] : extra[next - succs.size()])) ++next;
      if (next < count) {
        stack[top].next = next + 1 < count ? next + 1 : kAllVisited;
        continue;
      }
    }
    out.PushBack(step.block);
    stack.PopBack();
  }
  return out.size() - size;
}

uint32_t SCCFG::CountPostOrderBlocks(Vector<SCBlock*>& out) {
  uint32_t count = 0;
  for (FuncRegion* function = functions.Last(); function; function = functions.Prev(function))
    count += CollectPostOrder(false, function->entry, function->exit, out);
  return count;
}

// ---- Functions ----------------------------------------------------------------------------------------

namespace {
FuncRegion* MainOf(const SCCFG* cfg) {
  for (FuncRegion* function : cfg->functions)
    if (function->isMain) return function;
  return nullptr;
}
}  // namespace

SCBlock* SCCFG::GetMainEntryBlock() const {
  FuncRegion* main = MainOf(this);
  return main ? main->entry : nullptr;
}

SCBlock* SCCFG::GetMainExitBlock() const {
  FuncRegion* main = MainOf(this);
  return main ? main->exit : nullptr;
}

// ---- Private memory and calls -------------------------------------------------------------------------

ObjectDescriptor* SCCFG::CreateObjectDescriptor() {
  Arena* arena = compiler->compileArena();
  ObjectDescriptor* object = new (arena) ObjectDescriptor(arena, objectDescriptors.size());
  objectDescriptors.PushBack(object);
  return object;
}

ScratchGlobalObjectDescriptor* SCCFG::CreateScratchGlobalDescriptor() {
  Arena* arena = compiler->compileArena();
  auto* object = new (arena) ScratchGlobalObjectDescriptor(arena, objectDescriptors.size());
  objectDescriptors.PushBack(object);
  return object;
}

ScratchGlobalObjectDescriptor* SCCFG::CreateScratchGlobalDescriptorSized(uint32_t count, uint32_t stride) {
  ScratchGlobalObjectDescriptor* object = CreateScratchGlobalDescriptor();
  object->index = scratchGlobals.size();
  object->isGlobal = true;
  object->stride = stride;
  object->size = uint64_t(count) * stride * 4;
  AddScratchGlobalDescriptor(object);
  return object;
}

void SCCFG::AddScratchGlobalDescriptor(ScratchGlobalObjectDescriptor* object) {
  scratch->AddChild(object, GetScratchDwords() * uint64_t(4));
  scratch->size = object->offset + object->size;
  scratchGlobals.PushBack(object);
}

SCCallFrame* SCCFG::CreateDescriptorSlot() {
  SCCallFrame* frame = new (compiler->compileArena()) SCCallFrame(this, frameCount++);
  return frame;
}

uint32_t SCCFG::GetScratchDwords() const { return (uint32_t(scratch->size) + 3) / 4; }

void SCCFG::ResetScratchGlobals() {
  for (ScratchGlobalObjectDescriptor* object : scratchGlobals) {
    object->size = 0;
    object->Detach();
  }
  scratchGlobals.Clear();
  BeginScratch();
}

// A vertex program that the kernel calls has its own memory in front.
void SCCFG::BeginScratch() {
  const bool mayCall = compiler->IsSwitchOn(Switch::BatchOfVertices) && compiler->stage() == SCStageCS;
  scratch->size = mayCall ? uint64_t(4) * compiler->description()->transform.scratchSize : 0;
}

}  // namespace sc
