// Type names: specifiers and a declarator without a name, as in casts and sizeof.
#pragma once
#include "frontend/declarations/decl_state.h"

namespace fe {

// "const int *(*)[3]". `new_bound`: see decl_parse_state. `may_define`: "struct { int i; }", in C++, too.
il_type* type_name(operand* new_bound = nullptr, bool may_define = false);
il_type* specifier_only_type(uint32_t more_options = 0); // "unsigned char", whatever follows; decl_specifier_options
// `may_be_auto`: a value behind it gives the type.
il_type* conversion_type_name(bool may_be_auto = false); // "int *" behind "operator": the parameters aren't part of it

} // namespace fe
