// Static data members outside their class.
#pragma once
#include "frontend/declarations/decl_state.h"

namespace fe {

// `int S::count = 0;`
void define_static_data_member(decl_parse_state& state, locator& name);

} // namespace fe
