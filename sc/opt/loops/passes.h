// Steps that make loops cheaper. Each is a row of the list in sc/driver/pipeline.cpp; the comment of a step's file
// tells how it works. Below its line stands what a step needs of others, and what it leaves for them.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void ReduceProducts(Compiler* compiler);           // of counters, to sums
    // leaves more values that wait from round to round
void FindInductionVariables(Compiler* compiler);   // and how many rounds loops have: sc/opt/loops/loops.h
    // leaves Compiler::facts, for UnrollLoops alone
void UnrollLoops(Compiler* compiler);              // those whose rounds are known; others of them count in a scalar
    // leaves constants for NumberValues, in each copy its own
void MoveInvariants(Compiler* compiler);           // what each round computes anew
    // needs expanded code: what a division is made of, and addresses
void StartAtBases(Compiler* compiler);             // pointers that each round adds to the same
    // needs addresses as sums: behind expansion
void RemoveEmptyLoops(Compiler* compiler);
void RemoveFakeLoopExits(Compiler* compiler);      // edges that a header has for the structure's sake alone

}  // namespace sc
