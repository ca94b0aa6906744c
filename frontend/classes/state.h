// What the reading of structures, unions and classes keeps between its functions.
#pragma once
#include <memory>
#include <vector>
#include "frontend/fe.h"

namespace fe {

struct open_class;
struct open_closure;

struct class_state {                   // of a translation unit
  open_class* innermost = nullptr;     // being defined (classes/open_class.h)
  open_class* outermost_being_finished = nullptr;        // whose default arguments are read now
  open_class* outermost_being_read = nullptr;            // whose functions' bodies are read now
  open_closure* innermost_closure = nullptr;             // being read (classes/closure.h)
  il_type* guid_type = nullptr;        // of __uuidof, once it was used
  // Of member functions for several address spaces (classes/object_space.h):
  struct waiting_copy { il_routine *copy, *original; };
  std::vector<waiting_copy> waiting_copies;              // whose body is to be read
  std::vector<std::shared_ptr<void>> kept_bodies;
  struct implicit_function { il_routine* routine; source_position needed_at; };
  std::vector<implicit_function> implicit_functions;     // that something calls; their bodies are to be made
};
extern thread_local class_state& classes;

} // namespace fe
