// What overload resolution keeps from one call to the next.
#pragma once
#include "frontend/fe.h"

namespace fe {

struct overloading_state {             // of a translation unit
  uint32_t nesting_depth = 0;          // resolutions that are open, one within the other: traces tell it
};
extern thread_local overloading_state& overloading;

} // namespace fe
