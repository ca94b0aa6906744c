// Every declaration of a name and every reference to one is recorded here: what is used and what isn't,
// whether a variable has a value when it is read, uses of deprecated entities, and the lines of the
// cross-reference listing (option xref).
#pragma once
#include "frontend/symbols/symbol.h"

namespace fe {

enum symbol_use : uint32_t {
  su_declaration = 0x1, su_definition = 0x2, su_tentative = 0x200, // declarations; C's "int x;" in a file
  su_reference = 0x4, su_value = 0x8, su_modified = 0x10, su_address = 0x20, su_undefined = 0x40,
  su_rvalue_bound = 0x2000, su_unevaluated = 0x4000, su_folded = 0x10000,
  su_again = 0x20000                   // of the same name at the same place: "a[0]" takes a's address, then its value
};

void record_symbol_declaration(uint32_t use, symbol* s, const source_position& at);
// `in_expression`: the entity is needed; elsewhere, as in the operand of sizeof, only its name is.
void record_symbol_reference(uint32_t use, symbol* s, const source_position& at, bool in_expression);
void record_undefined_name_reference(locator& name);
void note_variable_set(symbol* variable);                // a value comes from elsewhere: it's initialised, or a parameter

} // namespace fe
