// Calls of built-in functions that are declared once for any arguments (opencl/generic_builtin.h).
//
// Some parameters decide: what the others get is converted to them. sqrt(1) is sqrt(float), max(f, 1) is
// max(float, float), where overloads would be ambiguous.
#pragma once
#include "frontend/operands/operand.h"

namespace fe {

bool is_generic_builtin_call(const operand& callee);
// Makes the function that is meant the callee. False: there is none, which is reported.
bool resolve_opencl_generic_builtin(operand& callee, arg_operand_list& arguments, const source_position& end);

// __builtin_shufflevector(v, w, 0, 5, 2, 7): two vectors alike and as many constants as they have elements. True of the
// calls of all other functions.
bool check_shufflevector_arguments(const symbol* overloads, const arg_operand_list& arguments, const source_position& end);

} // namespace fe
