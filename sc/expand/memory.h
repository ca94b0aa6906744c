// Accesses that the chip has in another form. Rows of the late stage.
#pragma once

#include "sc/expand/expander.h"

namespace sc {

void ExpandBufferAccess(Expander& e, SCInst* inst);     // descriptors reach scalar registers; 12 bytes in two accesses
void ExpandScalarLoad(Expander& e, SCInst* inst);       // likewise, of scalars
void ExpandAppend(Expander& e, SCInst* inst);           // BUFFER_APPEND and BUFFER_CONSUME: one atomic for all lanes
void ExpandHardwareId(Expander& e, SCInst* inst);       // S_GET_WAVE_ID and its kin
void ExpandReceiveLane(Expander& e, SCInst* inst);
void ExpandQuadOperation(Expander& e, SCInst* inst);    // DS_DERIVATIVE: derivatives, and lanes of four that exchange values

}  // namespace sc
