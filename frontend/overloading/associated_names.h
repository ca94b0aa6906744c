// Functions that a call finds by its arguments: f(N::S()) also means the f of N.
#pragma once
#include <vector>
#include "frontend/operands/operand.h"
#include "frontend/symbols/symbol.h"

namespace fe {

// Adds those of the namespaces, and the friends of the classes, that the types of the arguments belong to.
void add_associated_functions(const symbol_header* name, const arg_operand_list& arguments, std::vector<symbol*>& found);

// The functions, no members, that an operator could mean here.
std::vector<symbol*> functions_for_operands(const symbol_header* name, const arg_operand_list& arguments);

} // namespace fe
