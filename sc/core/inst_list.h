// New instructions, collected before they are put into a block.
#pragma once

#include "sc/core/block.h"

namespace sc {

class InstList : public Vector<SCInst*> {
 public:
  using Vector::Vector;

  // Builds an instruction (sc/core/build.h) and puts it at the end.
  template <class... Parts>
  SCInst* Append(uint32_t opcode, const Parts&... parts);

  // All keep the list's order, and give back the last instruction (or the anchor, when there is none).
  SCInst* InsertAllAfter(SCInst* anchor) const {
    for (SCInst* inst : *this) anchor->block->InsertAfter(anchor, inst), anchor = inst;
    return anchor;
  }
  SCInst* InsertAllBefore(SCInst* anchor) const {
    for (SCInst* inst : *this) anchor->block->InsertBefore(anchor, inst);
    return empty() ? anchor : (*this)[size() - 1];
  }
  SCInst* AppendAllTo(SCBlock* block) const {
    for (SCInst* inst : *this) block->Append(inst);
    return empty() ? nullptr : (*this)[size() - 1];
  }
  SCInst* AppendAllToAndClear(SCBlock* block) {
    SCInst* last = AppendAllTo(block);
    Clear();
    return last;
  }
};

}  // namespace sc
