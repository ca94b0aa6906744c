// Steps that make accesses to memory fewer or narrower. Each is a row of the list in sc/driver/pipeline.cpp; the
// comment of a step's file tells how it works. Below its line stands what a step needs of others, and what it leaves
// for them.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void NarrowImageLoads(Compiler* compiler);           // to the channels that are read
void CopyImageResults(Compiler* compiler);           // that are the same in all lanes, to scalar registers
void ReduceBeforeLocalAtomics(Compiler* compiler);   // one lane brings what a wave adds
void MergeMemoryOperations(Compiler* compiler);      // neighbouring loads and stores through one address
    // needs equal addresses to be one value: behind ReuseDominatingValues; leaves merges
void PairLocalAccesses(Compiler* compiler);          // two addresses for one instruction
void HoistScalarLoads(Compiler* compiler);           // to others of the same base
    // goes on to MergeMemoryOperations by itself

}  // namespace sc
