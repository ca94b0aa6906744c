// What constant folding keeps from one constant to the next.
#pragma once
#include "frontend/fe.h"

namespace fe {

struct folding_state {                 // of a translation unit
};
extern thread_local folding_state& folds;

} // namespace fe
