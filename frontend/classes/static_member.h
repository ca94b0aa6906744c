// Static data members outside their class.
#pragma once
#include "frontend/declarations/decl_state.h"

namespace fe {

bool declare_property(decl_parse_state& state,
                      locator& name);  // false: the declaration has no __declspec(property(...))

// `int S::count = 0;`, as far as the value, which the caller reads. False: an error, or a mere declaration.
bool define_static_data_member(decl_parse_state& state, locator& name, bool has_value);

} // namespace fe
