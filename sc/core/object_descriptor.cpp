#include "sc/core/object_descriptor.h"

#include <algorithm>

#include "sc/core/cfg.h"
#include "sc/target/target_info.h"

namespace sc {

namespace {
uint64_t RoundUp(uint64_t value, uint32_t alignment) {
  return (value + alignment - 1) / alignment * alignment;
}
}  // namespace

// ---- Objects ------------------------------------------------------------------------------------------

uint64_t ObjectDescriptor::GetAbsoluteOffset() const {
  uint64_t sum = 0;
  for (const ObjectDescriptor* object = this; object; object = object->parent)
    sum += object->GetOffsetInParent();
  return sum;
}

uint64_t ObjectDescriptor::GetEndDistanceFromRoot() const {
  uint64_t sum = 0;
  for (const ObjectDescriptor* object = this; object->parent; object = object->parent)
    sum += object->parent->size - object->GetOffsetInParent() - object->size;
  return sum;
}

void ObjectDescriptor::Insert(ObjectDescriptor* child) {
  child->parent = this;
  uint32_t at = children.size();
  while (at > 0 && children[at - 1]->GetOffsetInParent() > child->GetOffsetInParent()) --at;
  children.Insert(at) = child;
}

void ObjectDescriptor::AddChild(ObjectDescriptor* child, uint64_t childOffset) {
  child->offset = childOffset;
  child->fromEnd = false;
  Insert(child);
}

void ObjectDescriptor::Detach() {
  int32_t i = parent ? parent->children.IndexOf(this) : -1;
  if (i >= 0) parent->children.RemoveAt(i);
  parent = nullptr;
  offset = 0;
  fromEnd = false;
}

void ObjectDescriptor::LayOutFromStart(const Vector<ObjectDescriptor*>& list, uint64_t start,
                                       ObjectDescriptor* parent) {
  for (ObjectDescriptor* object : list) {
    start = RoundUp(start, object->alignment);
    parent->AddChild(object, start);
    start += object->size;
    parent->size = std::max(parent->size, start);
    parent->alignment = std::max(parent->alignment, object->alignment);
  }
}

void ObjectDescriptor::LayOutFromEnd(const Vector<ObjectDescriptor*>& list, uint64_t start,
                                     ObjectDescriptor* parent) {
  for (ObjectDescriptor* object : list) {
    start = RoundUp(start + object->size, object->alignment);
    parent->size = std::max(parent->size, start);
    parent->alignment = std::max(parent->alignment, object->alignment);
    object->offset = start - object->size;
    object->fromEnd = true;
    parent->Insert(object);
  }
}

ObjectDescriptor* ObjectDescriptor::Clone(SCCFG* cfg, ObjectDescriptor* newParent, ObjectMap& copies) {
  if (objectKind == ScratchGlobal)
    return static_cast<ScratchGlobalObjectDescriptor*>(this)->isGlobal ? this : nullptr;
  ObjectDescriptor* copy = cfg->CreateObjectDescriptor();
  copy->objectKind = objectKind;
  copy->size = size;
  copy->alignment = alignment;
  if (newParent) {
    copy->offset = offset;
    copy->fromEnd = fromEnd;
    newParent->Insert(copy);
  }
  copies.SetPair(this, copy);
  for (ObjectDescriptor* child : children) child->Clone(cfg, copy, copies);
  for (ObjectDescriptor* child : children)   // pointers now point inside the copy
    if (child->paired && copies.Contains(child)) {
      ObjectDescriptor* target = copies.Lookup(child->paired);
      copies.Lookup(child)->paired = target ? target : child->paired;
    }
  return copy;
}

// ---- Calls --------------------------------------------------------------------------------------------

SCCallFrame::SCCallFrame(SCCFG* cfg, uint32_t frameId)
    : id(frameId), parameters(cfg->compiler->compileArena()), results(cfg->compiler->compileArena()) {
  Arena* arena = cfg->compiler->compileArena();
  SCTargetConstants target(cfg->compiler->family);
  for (Sets* sets : {&used, &preserved, &third}) {
    sets->scalar = BitVector::Create(target.GetMaxSgprs(), arena);
    sets->vector = BitVector::Create(target.GetMaxVgprs(), arena);
  }
  argsInMemory = cfg->CreateObjectDescriptor();
  argsInMemory->objectKind = ObjectDescriptor::Passed;
  outgoing = cfg->CreateObjectDescriptor();
  outgoing->objectKind = ObjectDescriptor::Outgoing;
  locals = cfg->CreateObjectDescriptor();
  locals->objectKind = ObjectDescriptor::Locals;
}

SCCallFrame* SCCallFrame::Clone(SCCFG* cfg) const {
  Arena* arena = cfg->compiler->compileArena();
  SCCallFrame* copy = cfg->CreateDescriptorSlot();
  ObjectMap objects(cfg->compiler->passArena(), 16);
  copy->argsInMemory = argsInMemory->Clone(cfg, nullptr, objects);
  copy->outgoing = outgoing->Clone(cfg, nullptr, objects);
  copy->locals = locals->Clone(cfg, nullptr, objects);
  auto clone = [&](const SCCallValue* value) -> SCCallValue* {
    if (!value) return nullptr;
    ObjectDescriptor* memory = value->memory ? objects.Lookup(value->memory) : nullptr;
    if (value->memory && !memory) memory = value->memory->Clone(cfg, nullptr, objects);
    return new (arena) SCCallValue{value->tag, value->state, value->firstRegister, value->size, memory};
  };
  for (const SCCallValue* value : parameters) copy->parameters.PushBack(clone(value));
  for (const SCCallValue* value : results) copy->results.PushBack(clone(value));
  copy->returnAddress = clone(returnAddress);
  copy->state = state;
  copy->assigned = assigned;
  copy->completed = completed;
  copy->flag3 = flag3;
  for (Sets SCCallFrame::*sets : {&SCCallFrame::used, &SCCallFrame::preserved, &SCCallFrame::third}) {
    (copy->*sets).scalar->Assign(*(this->*sets).scalar);
    (copy->*sets).vector->Assign(*(this->*sets).vector);
  }
  copy->spillTop = spillTop;
  copy->spillBase = spillBase;
  copy->spillTopBytes = spillTopBytes;
  copy->spillBaseBytes = spillBaseBytes;
  return copy;
}

bool SCCallValue::AssignRegisters(State target, BitVector* taken) {
  if (state != (target == InScalar ? WantsScalar : WantsVector)) return true;
  uint32_t count = size / 4;
  uint32_t alignment = target == InVector || count < 2 ? 1 : count == 2 ? 2 : 4;
  int32_t first = taken->FindClearRange(0, count, alignment);
  if (first < 0) return false;
  taken->SetBitOrRange(first, count);
  state = target;
  firstRegister = first;
  return true;
}

bool SCCallFrame::AssignRegisters(SCCallValue::State target, BitVector* parameterSet, BitVector* resultSet) {
  bool all = !returnAddress || returnAddress->AssignRegisters(target, parameterSet);
  for (SCCallValue* value : parameters) all &= value->AssignRegisters(target, parameterSet);
  if (returnAddress && returnAddress->state == target)
    resultSet->SetBitOrRange(returnAddress->firstRegister, returnAddress->size / 4);
  for (SCCallValue* value : results) all &= value->AssignRegisters(target, resultSet);
  return all;
}

void SCCallFrame::CompleteRegisterUsage(uint32_t minScalar, uint32_t minVector) {
  auto mark = [this](const SCCallValue* value) {
    if (!value || (value->state != SCCallValue::InScalar && value->state != SCCallValue::InVector)) return;
    (value->state == SCCallValue::InScalar ? used.scalar : used.vector)
        ->SetBitOrRange(value->firstRegister, value->size / 4);
  };
  for (const SCCallValue* value : parameters) mark(value);
  for (const SCCallValue* value : results) mark(value);
  mark(returnAddress);
  auto take = [](BitVector* set, uint32_t count, uint32_t alignment) {
    int32_t first = set->FindClearRange(0, count, alignment);
    if (first >= 0) set->SetRange(first, count);
  };
  take(used.scalar, 2, 2);
  take(used.scalar, 2, 2);
  if (used.scalar->Count() < minScalar) take(used.scalar, minScalar - used.scalar->Count(), 1);
  if (used.vector->Count() < minVector) take(used.vector, minVector - used.vector->Count(), 1);
  preserved.scalar->SetAll();
  preserved.scalar->AndNot(*used.scalar);
  preserved.vector->SetAll();
  preserved.vector->AndNot(*used.vector);
  completed = flag3 = true;
}

uint64_t SCCallFrame::GetStackSize(uint32_t stackAlignment, uint32_t waveSize) const {
  uint64_t size = 0;
  for (const ObjectDescriptor* object : {locals, outgoing}) {
    size += object->size;
    if (object->size && object->alignment > stackAlignment) size += object->alignment - stackAlignment;
  }
  uint32_t scalarLanes = (spillTopBytes + waveSize - 1) / waveSize - spillBaseBytes / waveSize;
  return RoundUp(size + 4 * uint64_t(spillTop - spillBase + scalarLanes), stackAlignment);
}

}  // namespace sc
