// What templates keep between their declaration and their instances.
#pragma once
#include "frontend/fe.h"

namespace fe {

struct template_state {                // of a translation unit
};
extern thread_local template_state& templates;

} // namespace fe
