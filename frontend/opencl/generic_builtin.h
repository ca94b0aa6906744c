// Built-in functions without their table (--no_table_builtin), and without overloads (--no_overload_builtin).
//
// Every function belongs to a family, and the family tells how external names are made from the parameters' types:
//
//     select(float4, float4, int4)      __select_4f324i32        with the table: __select_4f32_4i32
//
// The built-in library knows only those of the table, and so the translator calls them (library_name_of).
//
// Without overloads a program can call them by these names. `select` itself is then declared once, for any arguments;
// a call is checked by the rules of its family, which find the function that is meant (overloading/generic_call.h).
#pragma once
#include <string>
#include <vector>
#include "frontend/il/type.h"

namespace fe {

// kind: the one that stands for the family.
std::string generic_builtin_link_name(const std::string& name, uint16_t kind, const std::vector<il_type*>& params);

} // namespace fe
