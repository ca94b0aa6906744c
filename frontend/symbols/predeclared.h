// Symbols that no source text declares: predeclared types, and those of entities without a name.
#pragma once
#include "frontend/symbols/symbol.h"

namespace fe {

symbol* declare_predeclared_typedef(il_type* type, const char* name);
void declare_va_list_type();                             // "va_list"; a user's own keeps its meaning
symbol* make_type_tag_symbol(il_type* type, const char* name); // gives an opaque type its name, in no scope

// Unnamed tags share one header, so none of them is ever found by name.
symbol* make_unnamed_tag_symbol(symbol_kind kind, const source_position& position);
symbol* make_anonymous_parent_object_symbol(symbol_kind kind, const source_position& position, int32_t scope_number);
symbol* make_unnamed_symbol(symbol_kind kind, const source_position& position); // with a header of its own
symbol* unnamed_field_symbol();

} // namespace fe
