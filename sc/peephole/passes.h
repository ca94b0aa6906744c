// The step that applies the rules of rules.txt. It is a row of the list in sc/driver/pipeline.cpp.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void ApplyPeepholeRules(Compiler* compiler);   // what can be said shorter

}  // namespace sc
