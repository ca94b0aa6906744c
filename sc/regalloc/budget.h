// How many registers a function's interface may take, before any register is allocated: what the target and the
// client allow, less those that access to private memory needs.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

uint32_t GetAvailableVgprs(Compiler* compiler);

// Scalar registers at the start of the file that stay the compiler's own. `masks`: the definitions of 64-bit masks that
// must be kept; null: not known yet, so that a pixel shader counts as having some.
uint32_t GetReservedSgprCount(Compiler* compiler, const Vector<SCInst*>* masks);

// Private memory is reached through a descriptor and the wave's offset, which stay in registers; or through the offset
// alone.
bool NeedsPrivateSegmentSgprs(Compiler* compiler);
bool NeedsScratchSgpr(Compiler* compiler);

}  // namespace sc
