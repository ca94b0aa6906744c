// Private memory whose place is known while the program is compiled becomes registers.
//
//     a[0] = x                     a0 = x
//     a[1] = y                     a1 = y
//     z = a[0] + a[1]              z = a0 + a1
//
// An access through a variable index may reach any element of its array, so elements can be registers only where there
// is none: in the whole function, or in a loop, in front of which they are loaded and behind which they are stored.
//
//     a[i] = 5                     a[i] = 5
//     loop                         a0 = a[0]
//       a[0] = a[0] + 1            loop
//     z = a[j]                       a0 = a0 + 1
//                                  a[0] = a0
//                                  z = a[j]
//
// Each access names the state of its array that it reads and, as a store, the one that it leaves. When accesses go or
// come, states and registers alike get their single assignments back from SCSSABuilder.
//
// An element is what accesses have in common: bytes that none of them reaches together with others are elements of
// their own. Where one reads a part of what another writes, an element is the whole, and parts are taken out of it or
// put into it.
#include <utility>

#include "sc/core/build.h"
#include "sc/core/object_descriptor.h"
#include "sc/core/ssa.h"
#include "sc/opt/private/passes.h"
#include "sc/opt/private/refine_memory.h"
#include "sc/target/target_info.h"

namespace sc {

namespace {

constexpr uint32_t kMostLoopElements = 100;  // in one loop: with that many, they stay in memory

// Bits between the bytes of a dword that an access covers together.
uint32_t JoinedBytes(const SCRefineMemoryAccess& access) {
  return ((1u << (access.size - 1)) - 1) << access.offset % 4;
}

}  // namespace

// ---- What is accessed where ---------------------------------------------------------------------------

uint32_t SCRefineMemory::LoopOf(const SCBlock* block) {
  const CFRegion* region = block->region;
  const CFRegion* first = region;
  if (first && first->IsWhileLoop() && first->exit == block) first = region = region->parent;  // that runs behind it
  Vector<const CFRegion*> inside(arena_);  // loops that are new, inner ones first
  uint32_t loop = 0;
  for (; region; region = region->parent) {
    if (!region->IsWhileLoop() && !region->IsFunc()) continue;
    if ((loop = loopNumbers_.Lookup(region))) break;
    inside.PushBack(region);
  }
  while (!inside.empty()) {
    region = inside.PopBack();
    loops_.PushBack({region, loop});
    loop = loops_.size() - 1;
    loopNumbers_.SetPair(region, loop);
  }
  return loop;
}

void SCRefineMemory::Collect() {
  for (SCBlock* block : cfg_->blocks) {
    const uint32_t loop = LoopOf(block);
    for (SCInst* inst : block->insts) {
      for (const SCSource& source : inst->srcs()) Note(source.opnd, inst, loop);
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) Note(inst->GetDst(i), inst, loop);
    }
  }
}

void SCRefineMemory::Note(const SCOperand* state, SCInst* inst, uint32_t loop) {
  if (!state || state->kind != kind::ScratchGlobalState || uint32_t(state->reg) >= arrays_.size()) return;
  SCPrivateArray& array = arrays_[state->reg];
  if (!array.users) {
    array.users = new (arena_) Vector<SCInst*>(arena_);
    array.accesses = new (arena_) Vector<SCRefineMemoryAccess>(arena_);
    array.others = new (arena_) Vector<SCPrivateArray::Other>(arena_);
  }
  if (!array.users->empty() && array.users->back() == inst) return;
  array.users->PushBack(inst);
  if (inst->IsPhi() || inst->opcode == op::INPUT_VALUE || inst->opcode == op::UNDEFINED || inst->opcode == op::FENCE)
    return;  // a lane sees its own memory in order, whatever stands between the accesses
  SCRefineMemoryAccess access;
  if (access.Read(inst) && !access.base) {
    access.loop = loop;
    array.accesses->PushBack(access);
  } else {
    array.others->PushBack({loop, inst->IsLoad() && !inst->IsAtomic()});
  }
}

// ---- Elements -----------------------------------------------------------------------------------------

void SCRefineMemory::FindElements(SCPrivateArray& array) {
  HashMap<uint32_t, uint32_t, IntTraits> dwords(arena_, array.accesses->size());  // 1 more than their place in joined
  Vector<uint8_t> joined(arena_);
  for (const SCRefineMemoryAccess& access : *array.accesses) {
    uint32_t dword = dwords.Lookup(access.offset / 4);
    if (!dword) {
      joined.PushBack(0);
      dwords.SetPair(access.offset / 4, dword = joined.size());
    }
    joined[dword - 1] |= JoinedBytes(access);
  }
  Vector<uint32_t> numbers(arena_);  // by place in joined and first byte, 1 more
  numbers.Resize(4 * joined.size());
  array.firstElement = elements_.size();
  for (uint32_t i = 0; i < array.accesses->size(); ++i) {
    SCRefineMemoryAccess& access = (*array.accesses)[i];
    const uint32_t dword = dwords.Lookup(access.offset / 4) - 1, bits = joined[dword];
    uint32_t first = access.offset % 4, end = first + access.size;
    while (first && bits >> (first - 1) & 1) --first;
    while (end < 4 && bits >> (end - 1) & 1) ++end;
    uint32_t& number = numbers[4 * dword + first];
    if (!number) {
      elements_.PushBack({access.offset - access.offset % 4 + first, end - first, -1});
      number = elements_.size();
    }
    Element& element = elements_[number - 1];
    access.next = element.accesses;
    element.accesses = i;
  }
  array.endElement = elements_.size();
}

// Marks the loops in which an array is accessed through variable indexes or as a whole. So are all around them.
void SCRefineMemory::MarkLoops(uint32_t array) {
  mark_ += 2;
  for (const SCPrivateArray::Other& other : *arrays_[array].others) {
    const uint32_t mark = mark_ + !other.reads;
    for (uint32_t loop = other.loop; loop && loops_[loop].mark < mark; loop = loops_[loop].parent)
      loops_[loop].mark = mark;
  }
}

void SCRefineMemory::MarkChanges(const SCPrivateArray& array, uint32_t e) {
  const Vector<SCRefineMemoryAccess>& accesses = *array.accesses;
  for (int32_t i = elements_[e].accesses; i >= 0; i = accesses[i].next)
    if (accesses[i].inst->IsStore())
      for (uint32_t l = accesses[i].loop; l; l = loops_[l].parent) loops_[l].element = e + 1;
}

bool SCRefineMemory::StaysInMemory(const SCPrivateArray& array, const Loop& loop, uint32_t e) const {
  const bool changes = loop.element == e + 1;
  // Others read memory. That holds the same as the register in a loop that changes neither.
  if (loop.mark > mark_ || (loop.mark == mark_ && (changes || !loop.parent))) return true;
  if (!loop.parent || (!changes && array.others->empty())) return false;  // all of the function may have registers
  return (changes ? loop.changes : loop.reads) >= kMostLoopElements;
}

void SCRefineMemory::CountElements(uint32_t array) {
  MarkLoops(array);
  const Vector<SCRefineMemoryAccess>& accesses = *arrays_[array].accesses;
  for (uint32_t e = arrays_[array].firstElement; e < arrays_[array].endElement; ++e) {
    MarkChanges(arrays_[array], e);
    for (int32_t i = elements_[e].accesses; i >= 0; i = accesses[i].next)
      for (uint32_t l = accesses[i].loop; l; l = loops_[l].parent) {
        Loop& loop = loops_[l];
        if (loop.counted == e + 1 || StaysInMemory(arrays_[array], loop, e)) break;
        loop.counted = e + 1;
        ++(loop.element == e + 1 ? loop.changes : loop.reads);
      }
  }
}

// ---- Registers for elements ---------------------------------------------------------------------------

// What stays in memory in one loop does so in all around it.
void SCRefineMemory::MarkMemory(const SCPrivateArray& array, uint32_t e) {
  for (int32_t i = elements_[e].accesses; i >= 0; i = (*array.accesses)[i].next) {
    bool stays = false;
    for (uint32_t l = (*array.accesses)[i].loop; l; l = loops_[l].parent)
      if (stays |= StaysInMemory(array, loops_[l], e)) loops_[l].memory = e + 1;
  }
}

void SCRefineMemory::Promote(uint32_t array) {
  MarkLoops(array);
  const Vector<SCRefineMemoryAccess>& accesses = *arrays_[array].accesses;
  for (uint32_t e = arrays_[array].firstElement; e < arrays_[array].endElement; ++e) {
    const Element& element = elements_[e];
    MarkChanges(arrays_[array], e);
    MarkMemory(arrays_[array], e);
    for (int32_t i = element.accesses; i >= 0; i = accesses[i].next) {
      uint32_t loop = 0;  // the outermost one, or the function, that keeps the element in a register
      for (uint32_t l = accesses[i].loop; l && loops_[l].memory != e + 1; l = loops_[l].parent) loop = l;
      if (!loop) continue;
      Loop& scope = loops_[loop];
      if (scope.holds != e + 1) {
        scope.holds = e + 1;
        scope.isStored = false;
        scope.value = NewVariable();
        if (scope.parent) LoadBefore(scope, array, element);
      }
      if (accesses[i].inst->IsLoad()) {
        ReplaceLoad(accesses[i], element, scope.value);
      } else {
        ReplaceStore(accesses[i], element, scope.value);
        if (scope.parent && !std::exchange(scope.isStored, true)) StoreBehind(scope, array, element);
      }
      arrays_[array].isChanged = true;
    }
  }
}

// Its sources stand for what is current, until each has its definition.
SCOperand* SCRefineMemory::NewVariable() {
  SCOperand* value = Build(compiler_, op::UNDEFINED, VectorTemp())->GetDst();
  variables_.Name(value, variables_.FindOrCreate(kind::VectorTemp, value->reg, 1));
  return value;
}

void SCRefineMemory::Define(SCInst* inst, SCOperand* variable) {
  variables_.Name(inst->GetDst(), variables_.SymbolOf(variable));
}

void SCRefineMemory::ReplaceLoad(const SCRefineMemoryAccess& access, const Element& element, SCOperand* variable) {
  SCInst* load = access.inst;
  const uint32_t first = access.offset - element.offset;
  SCInst* now = access.size == 4 ? Build(compiler_, op::V_MOV_B32, To(load), variable)
                                 : Build(compiler_, access.isSigned ? op::V_BFE_I32 : op::V_BFE_U32, To(load), variable,
                                         8 * first, 8 * access.size);
  load->block->InsertBefore(load, now);
  load->Remove();
}

void SCRefineMemory::ReplaceStore(const SCRefineMemoryAccess& access, const Element& element, SCOperand* variable) {
  SCInst* store = access.inst;
  auto place = [store](SCInst* inst) {
    inst->origin = store->origin;
    store->block->InsertBefore(store, inst);
    return inst;
  };
  SCInst* value = Build(compiler_, op::V_MOV_B32, VectorTemp());
  const SCSource& data = store->src(2);
  value->SetSrcFull(0, data.opnd, data.subloc, data.size, data.size < 4);
  // Behind the loop, each lane has the scalar of the round in which it left.
  if (data.opnd->IsScalarRegister() && loops_[access.loop].parent) value->flags |= SCFlagCrossLane;
  place(value);
  if (access.size < element.size) {
    const uint32_t first = 8 * (access.offset - element.offset), mask = ((1u << 8 * access.size) - 1) << first;
    if (first) value = place(Build(compiler_, op::V_LSHL_B32, VectorTemp(), value, first));
    value = place(Build(compiler_, op::V_BFI_B32, VectorTemp(), mask, value, variable));
  }
  Define(value, variable);
  store->Remove();
}

// ---- Memory around loops ------------------------------------------------------------------------------

void SCRefineMemory::Address(SCInst* access, uint32_t offset) {
  const bool encodable = access->CanEncodeOffset(offset);
  if (encodable) access->SetImmediateOffset(offset);
  access->SetSrcImm(0, encodable ? 0 : offset);
}

void SCRefineMemory::LoadBefore(const Loop& loop, uint32_t array, const Element& element) {
  for (SCBlock* before : loop.region->entry->preds) {
    if (before == static_cast<const WhileLoop*>(loop.region)->latch) continue;
    SCInst* load = Build(compiler_, compiler_->targetInfo->GetScratchLoadOpcode(element.size, false), VectorTemp());
    Address(load, element.offset);
    compiler_->targetInfo->SetupScratchLoad(load);
    load->SetSrc(load->GetSrcCount(), StateOf(array));
    before->InsertBeforeTerminators(load);
    Define(load, loop.value);
  }
}

void SCRefineMemory::StoreBehind(const Loop& loop, uint32_t array, const Element& element) {
  if (loop.region->exit->preds.empty()) return;  // it never ends
  SCInst* store = SCInst::Create(compiler_, compiler_->targetInfo->GetScratchStoreOpcode(element.size));
  const SCOperand* state = StateOf(array);
  SCOperand* after = store->SetDstRegSized(0, state->kind, state->reg, state->size);
  Address(store, element.offset);
  store->SetSrc(2, loop.value);
  compiler_->targetInfo->SetupScratchStore(store);
  store->SetSrc(store->GetSrcCount(), StateOf(array));
  loop.region->exit->InsertAfterPhisAndMarkers(store);
  variables_.Name(after, variables_.SymbolOf(StateOf(array)));
}

// ---- States -------------------------------------------------------------------------------------------

SCOperand* SCRefineMemory::StateOf(uint32_t array) {
  return variables_.FindOrCreate(kind::ScratchGlobalState, array, 0)->representative;
}

void SCRefineMemory::NameStates(uint32_t array) {
  SCSymbol* symbol = variables_.FindOrCreate(kind::ScratchGlobalState, array, 0);
  auto name = [&](SCOperand* operand) {
    if (operand && operand->kind == kind::ScratchGlobalState && uint32_t(operand->reg) == array)
      variables_.Name(operand, symbol);
  };
  for (const SCInst* inst : *arrays_[array].users) {
    for (const SCSource& source : inst->srcs()) name(source.opnd);
    for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) name(inst->GetDst(i));
  }
}

// Whether parts are put into what the phi gives: then all ways need a value.
static bool IsCompleted(SCInst* phi) {
  Vector<SCInst*> phis(phi->compiler()->passArena());
  phis.PushBack(phi);
  for (uint32_t i = 0; i < phis.size(); ++i)
    for (const SCUse& use : phis[i]->GetDst()->uses) {
      if (use.inst->opcode == op::V_BFI_B32) return true;
      if (use.inst->IsPhi() && phis.IndexOf(use.inst) < 0) phis.PushBack(use.inst);
    }
  return false;
}

// What is read before anybody wrote it may have any value: one register will do for all of them.
void ShareUndefined(FuncRegion* function) {
  SCInst* first = nullptr;
  for (SCInst* inst : function->entry->insts) {
    if (inst->opcode != op::UNDEFINED || inst->GetDst()->kind != kind::VectorTemp || inst->GetDst()->size != 4)
      continue;
    if (!first) {
      first = inst;
      continue;
    }
    const SCUses& uses = inst->GetDst()->uses;
    while (!uses.empty()) uses[0].inst->ReplaceSrcOperand(uses[0].srcIndex, first->GetDst());
    inst->Remove();
  }
  if (!first) return;
  // So may the bytes beside the first part that is stored, and what is only copied: no register is read for them.
  const SCUses& uses = first->GetDst()->uses;
  for (uint32_t i = 0; i < uses.size();) {
    SCInst* merge = uses[i].inst;
    const bool isMerge = merge->opcode == op::V_BFI_B32 && uses[i].srcIndex == 2;
    if (isMerge && merge->GetSrc(1)->kind == kind::VectorTemp && merge->GetSrc(1) != first->GetDst()) {
      SCInst* part = Build(merge->compiler(), op::V_MOV_B32, To(merge), merge->GetSrc(1));
      merge->block->InsertBefore(merge, part);
      merge->Remove();
    } else if (merge->opcode == op::MERGE || (merge->IsPhi() && !IsCompleted(merge))) {
      ++i;
    } else {
      merge->SetSrcImm(uses[i].srcIndex, 0);
    }
  }
}

bool SCRefineMemory::Run() {
  arrays_.Resize(cfg_->scratchGlobals.size());
  loops_.PushBack({});
  Collect();
  for (uint32_t a = 0; a < arrays_.size(); ++a)
    if (arrays_[a].users) {
      FindElements(arrays_[a]);
      CountElements(a);
    }
  bool changed = false;
  for (uint32_t a = 0; a < arrays_.size(); ++a)
    if (arrays_[a].users && !arrays_[a].accesses->empty()) {
      NameStates(a);
      Promote(a);
      changed |= arrays_[a].isChanged;
    }
  if (!changed) return false;
  SCSSABuilder(cfg_).RunForSymbols(&variables_);
  for (FuncRegion* function : cfg_->functions) ShareUndefined(function);
  return true;
}

void RefineMemory(Compiler* compiler) {
  SCCFG* cfg = compiler->cfg;
  if (!cfg->scratchGlobals.empty()) cfg->hasRefinedMemory = SCRefineMemory(cfg).Run();
}

void ReleaseUnusedScratch(Compiler* compiler) {
  SCCFG* cfg = compiler->cfg;
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts) {
      for (const SCSource& source : inst->srcs())
        if (source.opnd && source.opnd->kind == kind::ScratchGlobalState) return;
      for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
        if (inst->GetDst(i) && inst->GetDst(i)->kind == kind::ScratchGlobalState) return;
    }
  cfg->ResetScratchGlobals();
}

}  // namespace sc
