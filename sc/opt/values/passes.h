// Steps that compute values fewer times, or not at all. Each is a row of the list in
// sc/driver/pipeline.cpp; the comment of a step's file tells how it works.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void NumberValues(Compiler* compiler);              // what is known before the program runs isn't computed
void CutUnreachableBlocks(Compiler* compiler);      // what no branch leads to
void ReuseDominatingValues(Compiler* compiler);     // what a dominator has computed isn't computed again
void MoveCode(Compiler* compiler);                  // scalar code leaves loops that repeat it
void CleanupPhis(Compiler* compiler);               // reads through copies; removes dead code and phis of one value
void SplitVec4Phis(Compiler* compiler);             // of values that were put together right before
void RemoveMoves(Compiler* compiler);    // between hardware registers
void SinkValues(Compiler* compiler);                // to the only block that reads them
void SinkValuesIntoIfs(Compiler* compiler);         // … in loops to the side of an if that reads them
void FreeLoopRegisters(Compiler* compiler);         // where a loop's value needn't outlive its next one
void RecomputeValues(Compiler* compiler);           // instead of keeping them in registers that are needed

}  // namespace sc
