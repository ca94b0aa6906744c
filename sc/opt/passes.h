// Passes that make code smaller, faster or plainer without changing what it does. Each is a row of the list in
// sc/driver/pipeline.cpp; the comment of a pass's file tells how it works.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

class BitVector;

void CleanupPhis(Compiler* compiler);               // reads through copies; removes dead code and phis of one value
void FoldIfBranchConditions(Compiler* compiler);    // a branch on (c ? ~0 : 0) != 0 tests c
void IfConvert(Compiler* compiler);                 // short ifs become selects
void MergeSameConditionIfs(Compiler* compiler);     // two ifs in a row on the same condition become one
void EmbedScratchConstants(Compiler* compiler);     // arrays of constants alone are read from the program's code
void MarkOutputDependencies(Compiler* compiler);    // what marked outputs are computed from is marked, too

// Blocks and loops that no longer do anything.
void MergeBlocks(Compiler* compiler);
void RemoveFakeLoopExits(Compiler* compiler);       // edges that a header has for the structure's sake alone
void RemoveEmptyLoops(Compiler* compiler);
// Blocks whose bit isn't set never run. Whether there were any.
bool RemoveUnreachableBlocks(SCCFG* cfg, const BitVector* reachable);
// The next block of the layout becomes part of this one, if nothing is in between.
bool MergeNextBlock(SCBlock* block);

}  // namespace sc
