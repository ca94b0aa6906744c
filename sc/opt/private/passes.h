// Steps that know what the program's private memory holds. Each is a row of the list in
// sc/driver/pipeline.cpp; the comment of a step's file tells how it works.
#pragma once

#include "sc/core/cfg.h"

namespace sc {

void EmbedScratchConstants(Compiler* compiler);     // arrays of constants alone are read from the program's code

}  // namespace sc
