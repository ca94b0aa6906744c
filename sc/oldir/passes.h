// The steps that make and simplify the old IR. Each is a row of the list in sc/driver/pipeline.cpp; the comment of a
// step's file tells how it works.
#pragma once

#include "sc/oldir/ircfg.h"

namespace sc {

void ExpandIL(Compiler* compiler);                  // to registers and structured blocks: sc/decode/expand_il.cpp
void LowerJumps(Compiler* compiler);                // no return, continue or break leaves several constructs at once
void FindWaveRegisters(Compiler* compiler);         // those in which lanes write each other's parts
void LinkValues(Compiler* compiler);                // sources name definitions, no longer registers
void SimplifyOldIr(Compiler* compiler);             // constants, equal values, cheaper operations, decided branches
void DropUnread(Compiler* compiler);                // channels and instructions that nobody reads
void RemoveEmptyConstructs(Compiler* compiler);     // ifs and functions that do nothing
void MoveSamples(Compiler* compiler);               // of pixels, out of ifs that their neighbours may not enter
void DropEmits(Compiler* compiler);                 // of vertices for which there is no room
void MarkExactOutputs(Compiler* compiler);          // what positions are computed from

}  // namespace sc
