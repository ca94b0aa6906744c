// Steps that make loops cheaper. Each is a row of the list in
// sc/driver/pipeline.cpp; the comment of a step's file tells how it works.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void ReduceProducts(Compiler* compiler);            // of counters, to sums
void FindInductionVariables(Compiler* compiler);     // and how many rounds loops have: sc/opt/loops/loops.h
void UnrollLoops(Compiler* compiler);               // those whose rounds are known; others of them count in a scalar
void MoveInvariants(Compiler* compiler);            // what each round computes anew
void StartAtBases(Compiler* compiler);              // pointers that each round adds to the same
void RemoveEmptyLoops(Compiler* compiler);
void RemoveFakeLoopExits(Compiler* compiler);       // edges that a header has for the structure's sake alone

}  // namespace sc
