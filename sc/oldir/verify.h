// Checks that an old-IR graph is as every step may expect it. Tests and debug builds run it between steps.
#pragma once

#include <string>

#include "sc/oldir/ircfg.h"

namespace sc {

// Empty when all is well; else one line a problem, with block and instruction.
std::string VerifyOldIr(IRCFG* cfg);

}  // namespace sc
