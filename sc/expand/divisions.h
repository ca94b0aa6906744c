// Division and remainder of integers, which no chip has. Rows of the late stage.
#pragma once

#include "sc/expand/expander.h"

namespace sc {

// Vector ones of 16, 32 and 64 bits, scalar ones of 32 and 64.
void ExpandDivision(Expander& e, SCInst* inst);

// How to divide numbers of `bits` bits by d, which is neither 0 nor a power of two:
//     x / d = (x >> before) * factor >> 32 + after
// When `add` is set the factor has a 33rd bit, and x is added once more.
struct Reciprocal {
  Reciprocal(uint32_t d, uint32_t bits);
  uint32_t factor, before = 0, after;
  bool add = false;
};

}  // namespace sc
