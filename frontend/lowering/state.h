// What lowering keeps while it rewrites a program to what the translator takes.
#pragma once
#include "frontend/fe.h"

namespace fe {

struct lowering_state {                // of a translation unit
  uint32_t unnamed_types = 0;            // that have got a name
};
extern thread_local lowering_state& lowering;

} // namespace fe
