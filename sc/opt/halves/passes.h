// Arithmetic on both halves of registers. Below its line stands what a step needs of others, and what it leaves for
// them.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

// An instruction on both halves of its registers, of whose result one half is read, becomes one on that half: the
// new instruction, or null when nothing was done.
SCInst* SplitHalfUsedPacked(SCInst* inst);

void LoadAndStoreHalves(Compiler* compiler);      // where floats in memory come from halves, or become such
    // needs conversions as the program has them: in front of expansion
void ComputeFloatsAsHalves(Compiler* compiler);   // which no one needs more exactly
void PackHalves(Compiler* compiler);              // pairs of operations on 16 bits become one on both
void FoldOperands(Compiler* compiler);            // into their readers, and a few more rewrites of single instructions
void ShareRegisters(Compiler* compiler);          // between values of 16 bits

}  // namespace sc
