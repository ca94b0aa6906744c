// Waits for memory: what the hardware doesn't do by itself.
//
// A load's result comes later, and a store reads its data later; the hardware only counts what is under way, in
// three counters. This pass knows for each register which access still owes it or needs it, and puts an S_WAITCNT
// in front of the first instruction that would notice, with the highest counts that are safe:
//
//     v1 = BUFFER_LOAD_DWORD …
//     v2 = BUFFER_LOAD_DWORD …
//          S_WAITCNT vector memory 1       the older of two is there when one is left
//     v3 = V_ADD_U32 v1, v4
//
// Waits that stand in the code already are replaced.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

// What the emission says of an instruction, in its emitMarks.
enum SCInstMark : uint8_t {
  MarkWaitAll = 1 << 0,         // before it, wait for everything,
  MarkWaitScalarAndLds = 1 << 1,   // … for this counter
  MarkWaitVector = 1 << 2,
  MarkWaitScalarLoads = 1 << 7,    // … for it, when scalar loads are among what it counts
  MarkAlign = 1 << 4,           // starts a long run of instructions of two words
};

// Turns the order that a memory access asks for into marks, cache bits and, behind it, cache invalidations.
void OrderMemory(SCInst* inst);

void InsertWaits(Compiler* compiler);

// Around buffer accesses that the chip doesn't check whole; see range_check.cpp.
void CheckRanges(SCBlock* block);

}  // namespace sc
