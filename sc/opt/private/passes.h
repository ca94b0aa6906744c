// Steps that know what the program's private memory holds. Each is a row of the list in sc/driver/pipeline.cpp; the
// comment of a step's file tells how it works. Below its line stands what a step needs of others, and what it leaves
// for them.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void EmbedScratchConstants(Compiler* compiler);   // arrays of constants alone are read from the program's code
    // leaves an address that ExpandLate completes
void RefineMemory(Compiler* compiler);            // elements whose place is known become registers
    // leaves phis and copies for CleanupPhis
void ReuseStoredValues(Compiler* compiler);       // loads read what is still in a register
void ReleaseUnusedScratch(Compiler* compiler);    // private memory that nothing accesses: refine_memory.cpp
    // needs RefineMemory to have taken all accesses
void FindSharedAddresses(Compiler* compiler);     // of accesses to arrays, for the next one: transform_scratch.cpp
    // leaves SCInstMemBuf::sharedAddress, for TransformScratch alone
void TransformScratch(Compiler* compiler);        // whole arrays lie in registers that are free
    // needs to know which registers allocation has left free

}  // namespace sc
