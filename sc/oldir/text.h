// The old IR as text, for tests and for looking at: printed from any graph, and read back.
//
//     group 4 1 1                              threads of a group, when declared
//
//     b0 ENTRY:                                a block with its kind, in layout order
//       R5.x = IrAddInt R3.x, 1                a mask without a name of its own means all four channels
//       -> b2                                  successors
//     b2 IF_HEADER then b3 else b4 footer b5:  partners
//       IrCmp1D R5.x {d0=7}                    fields that differ from a new one's: dN opData words, shift, flags …
//       -> b3, b4
//     b5 IF_FOOTER of b2 from b3, b4:          predecessors, where a phi needs their order
//       %9 = IrPhi %6, %7.xy__                 _ a channel that reads nothing
//
// Registers are written by their type and number: R5, UAV11, R-3. In value form, a source names its definition: %9 for
// the instruction numbered 9, whose own register, unless it is a temporary, follows: %9:UAV11 = …
// Literals are written where they are read: 5 and -1 integers, 1.5f a float, (1, 2, 0, 0) by channel, [3.0f, 4] …
// Modifiers: -x, |x|. "prev" marks the destination's previous value.
#pragma once

#include <string>

#include "sc/oldir/ircfg.h"

namespace sc {

std::string PrintInst(const IRInst* inst);
std::string PrintOldIr(const IRCFG* cfg);

// Reads into the compiler's graph, which must be new. False: what is wrong with which line.
bool ReadOldIr(IRCFG* cfg, const std::string& text, std::string* error);

}  // namespace sc
