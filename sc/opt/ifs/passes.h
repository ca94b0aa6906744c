// Steps that leave fewer blocks and branches. Each is a row of the list in sc/driver/pipeline.cpp; the comment of a
// step's file tells how it works. Below its line stands what a step needs of others, and what it leaves for them.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void FoldIfBranchConditions(Compiler* compiler);   // a branch on (c ? ~0 : 0) != 0 tests c
    // needs conditions as translation makes them
void IfConvert(Compiler* compiler);                // short ifs become selects
void MergeBlocks(Compiler* compiler);              // blocks in a row become one
void MergeSameConditionIfs(Compiler* compiler);    // two ifs in a row on the same condition become one
void BranchForSelects(Compiler* compiler);         // between long computations
void RemoveBranches(Compiler* compiler);           // at the end: jumps to jumps, and around next to nothing
    // needs the final order of instructions
void HoistAboveExecBranches(Compiler* compiler);   // vector instructions begin earlier: remove_branches.cpp
    // needs changes of EXEC, as ControlLanesByMasks makes them

}  // namespace sc
