// Functions that a call finds by its arguments: f(N::S()) also means the f of N.
#pragma once
#include <vector>
#include "frontend/operands/operand.h"
#include "frontend/symbols/symbol.h"

namespace fe {

// Adds those of the namespaces, and the friends of the classes, that the types of the arguments belong to.
void add_associated_functions(const symbol_header* name, const arg_operand_list& arguments, std::vector<symbol*>& found);

std::vector<const il_type*> associated_classes(const arg_operand_list& arguments);       // whose friends are found, too

} // namespace fe
