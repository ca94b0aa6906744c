// What the hardware asks of an instruction's registers, beyond their class.
#pragma once

#include "sc/core/inst.h"

namespace sc {

// The source that must have the register of destination 0, or -1: what isn't written of a register keeps its value.
int32_t GetSharedSrcIndex(const SCInst* inst);

// Whether a load may write nothing, as its descriptor says, or only the status that follows its data, where there is no
// memory. It gets zeros as its last source (SCRegisterAllocator::ShareRegister), and shares their registers.
bool MayLackResult(const SCInst* inst);

// The source whose register destination 0 should take for a shorter encoding, or -1: scalar instructions with a
// constant of 16 bits have one then, and sums of products.
int32_t GetPreferredSrcIndex(const SCInst* inst);

// Whether it reads its vector registers also in lanes that are off.
bool ReadsAllLanes(const SCInst* inst);

// Memory accesses that stand in a row, all of one kind, are a clause. Where loads may be tried again, the hardware
// begins with the clause's first one, so what any of them reads must be there until its end.
enum class Clause : uint8_t { None, VectorAccess, VectorAtomic, ScalarLoad, ScalarStore, ScalarAtomic };
Clause GetClause(const SCInst* inst);

// Values of several scalar registers start at multiples of this.
constexpr uint32_t RegisterAlignment(bool vector, uint32_t dwords) {
  return vector || dwords == 1 || dwords == 3 ? 1 : dwords == 2 ? 2 : 4;
}

}  // namespace sc
