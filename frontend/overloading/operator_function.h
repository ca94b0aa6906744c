// Operators that are functions of the program: S operator+(S, S).
#pragma once
#include "frontend/expressions/build_operator.h"

namespace fe {

// The call of the function that fits the operands takes the left one's place. False: there is none.
bool call_operator_function(const operator_use& use);

} // namespace fe
