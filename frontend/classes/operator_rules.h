// What functions may look like that give an operator or a conversion its meaning.
#pragma once
#include "frontend/declarations/decl_state.h"

namespace fe {

// Of the function type that `state` declares as `name`; `in_class`: a member, or null. False: reported.
bool check_operator_function_params(const decl_parse_state& state, const locator& name, const il_type* in_class);

} // namespace fe
