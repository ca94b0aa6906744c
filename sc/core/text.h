// Machine-level code as text, for tests and for looking at: printed from any graph, and read back.
//
//     func main b0 b3                        regions: kind, name, entry, exit; "main" is the main function
//     loop r1 b1 b2 latch b1 in main
//
//     b0 in main:                            a block, in layout order
//       s0 = INPUT_REGISTER {markerKind=3}   destinations = OPCODE sources {fields that differ from a new one's}
//       -> b1                                successors
//     b1 in r1 from b0, b1:                  predecessors, where a phi needs their order
//       v1 = PHI v0, v2
//       v2 = V_ADD_U32 v1, 5
//       v3:8 = MERGE -v1, |v2|               8 bytes; modifiers: -x, |x|, sext(x), zext(x)
//       p4 = V_CMP_U32 v3[4:4], v2 {condition=5}    4 bytes of v3 from byte 4
//       IF_TRUE p4
//       -> b1, b2
//     …
//     known scratchOffset = s0            the graph's well-known values: by name, or by number in the second run
//
// Values: v vector, s scalar, p lane mask, t M0 temporary; v[3] and s[3] hardware registers; m0 exec vcc scc;
// %KIND.NUMBER any other; obj2 a private object; _ nothing. Numbers are immediates of 4 bytes, 7:8 one of 8.
// A name that is defined more than once means its last definition above, or the first one below; the printer
// tells them apart as s[3], s[3]'1, s[3]'2. A name without a definition is a value from outside.
#pragma once

#include <string>

#include "sc/core/cfg.h"

namespace sc {

std::string PrintInst(const SCInst* inst);
std::string PrintCFG(const SCCFG* cfg);

// Appends up to 255 bytes of formatted text.
void AddText(std::string& out, const char* format, ...) __attribute__((format(printf, 2, 3)));

// The graph, which also becomes the compiler's; or null, and what is wrong with which line.
SCCFG* ReadCFG(Compiler* compiler, const std::string& text, std::string* error);

}  // namespace sc
