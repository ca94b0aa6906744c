// Two programs that run one behind the other in the same waves:
//
//     vertex program   exec := its lanes: s3, bits 0 to 7      geometry program   exec := its lanes: s3, bits 8 to 15
//                      …                                                          its user data, from memory
//                      wait for all; barrier                                      …
//                      s_setpc_b64  s[6:7]                                        s_endpgm
//
// The second one reads what others of its group have written. The driver tells where it begins; when both are compiled
// together, it stands right behind.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void GoOnToSecondHalf(Compiler* compiler);      // a step; in place of the first half's end
void ReadVertexIndices(Compiler* compiler);     // of a group that numbers its vertices itself
void BeginHalf(Compiler* compiler);             // when all registers are given out, in front of everything else

}  // namespace sc
