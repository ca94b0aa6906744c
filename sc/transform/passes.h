// Passes that turn correct code into code that this chip runs correctly. Each is a row of the list in
// sc/driver/pipeline.cpp; the comment of a pass's file tells how it works. Below its line stands what a step needs of
// others, and what it leaves for them.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void RewriteGather4Formats(Compiler* compiler);       // gathers of integers from cubes, for chips that can't
    // leaves operations that ExpandEarly knows
void CanonicalizeFloatResults(Compiler* compiler);    // denormals that an operation lets pass are flushed behind it
void CheckScratchGlobalBounds(Compiler* compiler);    // no access of a private array reaches behind it
    // leaves masks at accesses: ControlLanesByMasks makes branches of them
void AddBufferStoreBoundsMasks(Compiler* compiler);   // lanes whose place is outside of the buffer don't store
    // leaves the same
void LegalizeOperands(Compiler* compiler);            // operands that their instructions can encode: legalizer.h
    // leaves a copy for each operand, also equal ones: RemoveRepeatedCopies. All later steps leave legal operands, too:
    // the verifier asks (sc/core/legal_operands.cpp)
void ControlLanesByMasks(Compiler* compiler);         // branches that lanes take each for itself narrow EXEC instead
    // leaves changes of EXEC that CleanLaneMasks takes
void CleanLaneMasks(Compiler* compiler);              // changes of EXEC that nobody would miss go, others become one
void FindFarBranches(Compiler* compiler);             // branches that may not reach get registers for it
void SetFloatModes(Compiler* compiler);               // writes of the mode register, where instructions differ
void AllocateVcc(Compiler* compiler);                 // lane masks that fit between two writes of VCC live there
    // needs carries and compares that count on it: they ask Switch::MasksInVcc

}  // namespace sc
