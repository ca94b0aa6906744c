// Passes that turn correct code into code that this chip runs correctly. Each is a row of the list in
// sc/driver/pipeline.cpp; the comment of a pass's file tells how it works.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void RewriteGather4Formats(Compiler* compiler);       // gathers of integers from cubes, for chips that can't
void CanonicalizeFloatResults(Compiler* compiler);    // denormals that an operation lets pass are flushed behind it
void CheckScratchGlobalBounds(Compiler* compiler);    // no access of a private array reaches behind it
void AddBufferStoreBoundsMasks(Compiler* compiler);   // lanes whose place is outside of the buffer don't store
void LegalizeOperands(Compiler* compiler);            // operands that their instructions can encode: legalizer.h
void ControlLanesByMasks(Compiler* compiler);         // branches that lanes take each for itself narrow EXEC instead
void CleanLaneMasks(Compiler* compiler);              // changes of EXEC that nobody would miss go, others become one
void FindFarBranches(Compiler* compiler);             // branches that may not reach get registers for it
void SetFloatModes(Compiler* compiler);               // writes of the mode register, where instructions differ
void AllocateVcc(Compiler* compiler);                 // lane masks that fit between two writes of VCC live there

}  // namespace sc
