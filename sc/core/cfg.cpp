#include "sc/core/cfg.h"

#include "sc/core/object_descriptor.h"

namespace sc {

SCCFG::SCCFG(Compiler* owner)
    : compiler(owner),
      callFrames(owner->compileArena()),
      objectDescriptors(owner->compileArena()),
      scratchGlobals(owner->compileArena()),
      instSet(owner->compileArena(), 16) {
  if (!owner->IsSwitchOn(0)) pipelineFlags |= NoCallStack;
  scratch = CreateScratchGlobalDescriptor();
}

// ---- Blocks -------------------------------------------------------------------------------------------

SCBlock* SCCFG::NewBlock() {
  SCBlock* block = new (compiler->compileArena()) SCBlock(this);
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

// ---- Instructions -------------------------------------------------------------------------------------

bool SCCFG::InInstSet(const SCInst* inst) const { return instSet.Find(const_cast<SCInst*>(inst)); }

bool SCCFG::AddToInstSet(SCInst* inst) {
  if (InInstSet(inst)) return true;
  instSet.Insert(inst);
  return false;
}

void SCCFG::RemoveFromInstSet(SCInst* inst) { instSet.Remove(inst); }

void SCCFG::ResetPhaseData() {
  for (SCBlock* block : blocks) {
    block->phaseData = nullptr;
    if (block->region) block->region->phaseData = nullptr;
    for (SCInst* inst : block->insts) {
      inst->phaseData = nullptr;
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (SCOperand* dst = inst->GetDst(i)) dst->phaseData = nullptr;
    }
  }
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
  uint64_t dwords = GetScratchDwords();
  // A transform shader's own memory comes first.
  if (compiler->IsSwitchOn(60) && compiler->stage() == SCStageCS && object->index == 0)
    dwords += compiler->description()->transform.scratchSize;
  scratch->AddChild(object, dwords * 4);
  scratch->size = object->GetOffsetInParent() + object->size;
  scratchGlobals.PushBack(object);
}

SCCallFrame* SCCFG::CreateDescriptorSlot() {
  SCCallFrame* frame = new (compiler->compileArena()) SCCallFrame(this, frameCount++);
  callFrames.PushBack(frame);
  return frame;
}

uint32_t SCCFG::GetScratchDwords() const { return (uint32_t(scratch->size) + 3) / 4; }

}  // namespace sc
