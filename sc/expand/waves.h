// Reductions and scans over the lanes of a wave. Rows of the stage for lane operations.
#pragma once

#include "sc/expand/expander.h"

namespace sc {

void ExpandWaveOperation(Expander& e, SCInst* inst);

}  // namespace sc
