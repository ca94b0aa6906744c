// Is the IL sound? Test programs ask behind parsing and behind lowering, so a step that breaks a program is named at
// once, not by what the translator makes of it.
//
//     x + 1L, x an int        "+" of int and long: the conversion is missing
//     static int *p = &local  a record that lasts points into a body, which may be freed
//     a variable in no scope  the translator would never find it
//
// fields.def says which records hang together, il/operators.def what holds of each operator's operands.
#pragma once
#include <string>
#include "frontend/fe.h"

namespace fe {

enum class il_form {
  parsed,                              // the source's language
  lowered                              // as the translator takes it: C alone
};

struct il_fault {
  std::string what;                    // "": none
  source_position at;
};
il_fault find_il_fault(il_form form);  // the first one in the unit

void check_il(il_form form);           // in test programs, ends the run with an internal error

} // namespace fe
