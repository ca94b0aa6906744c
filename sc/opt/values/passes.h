// Steps that compute values fewer times, or not at all. Each is a row of the list in sc/driver/pipeline.cpp; the
// comment of a step's file tells how it works. Below its line stands what a step needs of others, and what it leaves
// for them.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void NumberValues(Compiler* compiler);            // what is known before the program runs isn't computed
    // leaves branches on constants, for CutUnreachableBlocks
void CutUnreachableBlocks(Compiler* compiler);    // what no branch leads to
void ReuseDominatingValues(Compiler* compiler);   // what a dominator has computed isn't computed again
    // leaves what nobody reads any more, for CleanupPhis; undoes RecomputeValues
void MoveCode(Compiler* compiler);                // scalar code leaves loops that repeat it
    // spends scalar registers: each loop has room for so many
void CleanupPhis(Compiler* compiler);             // reads through copies; removes dead code and phis of one value
void SplitVec4Phis(Compiler* compiler);           // of values that were put together right before
    // needs merges as translation makes them, on the direct route
void RemoveMoves(Compiler* compiler);             // between hardware registers
void SinkValues(Compiler* compiler);              // to the only block that reads them
void SinkValuesIntoIfs(Compiler* compiler);       // … in loops to the side of an if that reads them
void FreeLoopRegisters(Compiler* compiler);       // where a loop's value needn't outlive its next one
    // needs the final order of instructions
void RecomputeValues(Compiler* compiler);         // instead of keeping them in registers that are needed
    // leaves equal values, which ReuseDominatingValues would join again

}  // namespace sc
