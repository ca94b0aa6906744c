// template <class T> using P = T *;
#pragma once
#include "frontend/templates/template_info.h"

namespace fe {

void alias_template_declaration(template_params&& params, token_cache tokens); // "using P = T *"
symbol* find_alias_instance(template_symbol_supplement& of, template_args args); // the type with these arguments

} // namespace fe
