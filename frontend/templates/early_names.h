// With --no_defer_parse_function_templates names that nothing can declare are errors where a template is defined, and
// not only where its first instance needs them.
//
//     template <class T> struct E : B<T> { int f() { return m; } };       a member of B<T> would be this->m
//
// A template's tokens aren't parsed before its parameters are known. So a name counts as declared when any of its uses
// in the template could declare it, as in "T m" or "a * m", or when a class that is named there has such a member.
#pragma once
#include "frontend/templates/template_info.h"

namespace fe {

void check_names_of_template(const template_params& params, const token_cache& tokens);

}  // namespace fe
