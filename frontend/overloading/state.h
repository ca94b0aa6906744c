// What overload resolution keeps from one call to the next.
#pragma once
#include "frontend/fe.h"

namespace fe {

struct overloading_state {             // of a translation unit
};
extern thread_local overloading_state& overloading;

} // namespace fe
