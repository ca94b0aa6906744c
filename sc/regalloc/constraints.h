// What the hardware asks of an instruction's registers, beyond their class.
#pragma once

#include "sc/core/inst.h"

namespace sc {

// The source that must have the register of destination 0, or -1: what isn't written of a register keeps its value.
int32_t GetSharedSrcIndex(const SCInst* inst);

// Values of several scalar registers start at multiples of this.
constexpr uint32_t RegisterAlignment(bool vector, uint32_t dwords) {
  return vector || dwords == 1 || dwords == 3 ? 1 : dwords == 2 ? 2 : 4;
}

}  // namespace sc
