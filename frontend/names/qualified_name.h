// Names made of several tokens: A::B::~B, ::f, operator+. They are joined to one identifier token, whose locator
// says everything, so that the parsers see only identifiers.
#pragma once
#include "frontend/base/settings.h"

namespace fe {

void join_name_tokens();

// Where a name may begin. Other tokens stay as they are.
inline void join_name() {
  if (is_cplusplus()) join_name_tokens();
}

} // namespace fe
