// What the reading of structures, unions and classes keeps between its functions.
#pragma once
#include "frontend/fe.h"

namespace fe {

struct class_state {                   // of a translation unit
};
extern thread_local class_state& classes;

} // namespace fe
