// Operators that are functions of the program: S operator+(S, S).
#pragma once
#include "frontend/expressions/build_operator.h"

namespace fe {

// The call of the function that fits the operands takes the left one's place. False: the language's own rule holds.
// Then operands that are objects may have been converted to what it takes.
bool call_operator_function(const operator_use& use, bool is_postfix);

} // namespace fe
