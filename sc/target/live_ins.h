// Numbers the registers that the hardware fills before a program starts.
#pragma once

#include "sc/core/inst.h"

namespace sc {

class SCLiveInList {
 public:
  explicit SCLiveInList(uint32_t firstFreeSgpr) : next(firstFreeSgpr) {}

  // The definition's destination gets the next registers.
  void Append(SCInst* definition) {
    SCOperand* value = definition->GetDst();
    value->reg = next;
    next += (value->size + 3) / 4;
  }
  void Skip(uint32_t count) { next += count; }   // filled, but not used

  uint32_t next;
};

}  // namespace sc
