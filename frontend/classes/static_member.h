// Static data members outside their class.
#pragma once
#include "frontend/declarations/decl_state.h"

namespace fe {

bool declare_property(decl_parse_state& state,
                      locator& name);  // false: the declaration has no __declspec(property(...))

// `int S::count = 0;`
void define_static_data_member(decl_parse_state& state, locator& name);

} // namespace fe
