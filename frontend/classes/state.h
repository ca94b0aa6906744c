// What the reading of structures, unions and classes keeps between its functions.
#pragma once
#include "frontend/fe.h"

namespace fe {

struct open_class;

struct class_state {                   // of a translation unit
  open_class* innermost = nullptr;     // being defined (classes/open_class.h)
};
extern thread_local class_state& classes;

} // namespace fe
