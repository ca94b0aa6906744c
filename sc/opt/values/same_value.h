// When two instructions compute the same, and who of them may stand for whom.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

// Whether both read the same bytes with the same modifiers, of whatever value; and whether that is the same one, too.
bool IsSameReading(const SCInst* a, uint32_t i, const SCInst* b, uint32_t j);
bool IsSameSource(const SCInst* a, uint32_t i, const SCInst* b, uint32_t j);

// Of the opcode and the sources, in whatever order they may stand.
uint32_t HashOfValue(const SCInst* inst);

// Whether both would do the same with the same sources: also each field of their class is equal.
// And whether they have them.
bool IsSameOperation(const SCInst* a, const SCInst* b);
bool IsSameValue(const SCInst* a, const SCInst* b);

// Whether a later equal one may take this one's result: it computes and does nothing else, and memory that it reads is
// named by a state among its sources.
bool IsReusable(const SCInst* inst);

// Whether a result is there for a block that its own block dominates. Behind a loop, registers have what the last lane
// to leave had.
bool ReachesBlock(const SCInst* inst, const SCBlock* block);

}  // namespace sc
