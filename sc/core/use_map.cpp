/*
 * Keeps the reads of an operand in a linked list with a count, found through a hash map, so that
 * adding needs no walk and removing searches that operand's list alone. Nodes of removed uses are
 * taken again before the arena is asked for more. The map doesn't see changes to instructions;
 * Verify compares its counts with those of a newly built one.
 */
#include "sc/core/use_map.h"

#include "sc/core/text.h"

namespace sc {

void SCUseMap::Rebuild() {
  for (SCBlock* block : compiler_->cfg->blocks)
    for (SCInst* inst : block->insts) AddInstUses(inst);
}

void SCUseMap::AddUse(SCOperand* operand, SCUse use) {
  if (!operand || operand->IsConstant()) return;
  Uses* uses = map_.Lookup(operand);
  if (!uses) {
    uses = new (arena_) Uses{};
    map_.SetPair(operand, uses);
  }
  Node* node = free_;
  if (node) free_ = node->next;
  else node = new (arena_) Node;
  *node = {use, nullptr};
  (uses->first ? uses->last->next : uses->first) = node;
  uses->last = node;
  ++uses->count;
}

void SCUseMap::RemoveUse(SCOperand* operand, SCUse use) {
  Uses* uses = operand ? map_.Lookup(operand) : nullptr;
  if (!uses) return;
  Node* before = nullptr;
  for (Node* node = uses->first; node; before = node, node = node->next) {
    if (!(node->use == use)) continue;
    (before ? before->next : uses->first) = node->next;
    if (uses->last == node) uses->last = before;
    --uses->count;
    // From here on the node belongs to the free list, so the walk can't continue from it.
    node->next = free_;
    free_ = node;
    return;
  }
}

void SCUseMap::AddInstUses(SCInst* inst) {
  for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) AddUseOf(inst->GetSrc(i), inst, i);
}

void SCUseMap::RemoveInstUses(SCInst* inst) {
  // Finds the lists through the sources as they are now, so a source replaced earlier would leave
  // its old entry behind.
  for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) RemoveUseOf(inst->GetSrc(i), inst, i);
}

void SCUseMap::CopyUses(const SCOperand* operand, Vector<SCUse>& out) const {
  out.Clear();
  for (const SCUse& use : EqualRange(operand)) out.PushBack(use);
}

bool SCUseMap::HasMoreOverlappingUsesThan(const SCOperand* operand, uint32_t offset, uint32_t length,
                                          uint32_t n) const {
  uint32_t count = 0;
  for (const SCUse& use : EqualRange(operand)) {
    const SCSource& source = use.inst->src(use.srcIndex);
    // With offset 4 and length 4, a source of 8 bytes at 0 counts, and one of 4 bytes at 0
    // doesn't.
    if (source.subloc < offset + length && offset < uint32_t(source.subloc) + source.size && ++count > n)
      return true;
  }
  return false;
}

bool SCUseMap::HasDstUses(const SCInst* inst) const {
  for (uint32_t i = 0; i < inst->GetNumDsts(); ++i)
    if (CountUses(inst->GetDst(i))) return true;
  return false;
}

void InstList::AddUsesTo(SCUseMap* uses) const {
  for (SCInst* inst : *this) uses->AddInstUses(inst);
}

void SCUseMap::Verify() const {
  if (!compiler_->verifySteps) return;
  SCUseMap fresh(compiler_, arena_);
  fresh.Rebuild();
  auto check = [this](const SCUseMap& a, const SCUseMap& b) {
    for (const auto& entry : a.map_)
      if (a.CountUses(entry.key) != b.CountUses(entry.key)) {
        const SCInst* def = entry.key->def;
        compiler_->Print("Error: \"%s\" lost track of who reads %s\n", compiler_->step,
                         def ? PrintInst(def).c_str() : "a value from outside");
        compiler_->FatalError(SCFatalInternal);
      }
  };
  // Each call goes through the keys of its first map: the first finds entries left over, the
  // second missing ones. An operand whose uses are all removed counts 0, like an absent one.
  check(*this, fresh);
  check(fresh, *this);
}

}  // namespace sc
