// Functions of floats that the chip computes from others. Rows of the early and the late stage.
#pragma once

#include "sc/expand/expander.h"

namespace sc {

void ExpandFunction(Expander& e, SCInst* inst);         // arcs, hyperbolic functions, logarithms and the like
void ExpandDoubleRounding(Expander& e, SCInst* inst);   // V_FLOOR_F64 and its kin, for Deverel
void ExpandWideConversion(Expander& e, SCInst* inst);   // between doubles and integers of 64 bits
void ExpandFraction(Expander& e, SCInst* inst);         // V_FRACT_F32 and its kin: below 1 whatever the source
void ExpandBoundedFunction(Expander& e, SCInst* inst);  // reciprocals, roots and logarithms with another result for 0
void ExpandExactRoot(Expander& e, SCInst* inst);        // V_SQRT_PRECISE_*
void ExpandFloatDivision(Expander& e, SCInst* inst);

// `last` was computed without the instruction's clamp and scale: they come, and it takes the instruction's place.
void FinishFloat(Expander& e, SCInst* inst, SCInst* last);

}  // namespace sc
