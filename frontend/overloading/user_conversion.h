// Conversions that classes define, by constructors and by conversion functions:
//
//     struct S { S(int); operator bool(); };       S s = 1;     if (s) ...
#pragma once
#include <vector>

#include "frontend/il/entity.h"
#include "frontend/il/stmt.h"
#include "frontend/operands/conversion_test.h"
#include "frontend/symbols/symbol.h"

namespace fe {

// The best way from the operand to an object or value of the type, or to a new object of a class that the reference
// binds to. False: there is none, or several are equally good (found.is_ambiguous).
bool find_user_conversion(const operand& op, il_type* target, conversion_occasion occasion, user_conversion_info& found);

// Of a class that copies only what has a name: another constructor that takes the temporary which a conversion gave.
bool find_constructor_for_temporary(const operand& op, il_type* type, user_conversion_info& found);

// The constructor that would copy a temporary which becomes the object itself. co_nested: a conversion gave it, and
// nothing converts it again. False: there is none; then found.function copies what has a name, or is null.
bool find_elided_copy(const operand& op, il_type* type, conversion_occasion occasion, user_conversion_info& found);

// To an object that a reference can bind to.
bool find_conversion_to_object(const operand& op, il_type* reference, conversion_occasion occasion,
                               user_conversion_info& found);

// Calls found.function for the operand, which becomes the result.
void call_user_conversion(operand& op, il_type* type, const user_conversion_info& found);

bool has_copy_constructor(const il_type* class_type);    // that the program declares

// Why find_user_conversion found nothing. The operand becomes an error.
void report_missing_user_conversion(operand& op, il_type* type, conversion_occasion occasion, bool is_ambiguous);

// Those that the class itself declares. Templates give others, and objects in other memories have copies of them.
template <class Visit> void for_each_conversion_function(const il_type* class_type, const Visit& visit) {
  const il_scope* scope = class_type->class_supplement->class_scope;
  for (il_routine* r = scope ? scope->routines.first : nullptr; r; r = r->next)
    if (r->special_kind == sfk_conversion && r->symbol && r->symbol->routine == r && !r->symbol->function_instance)
      visit(r);
}

// Those of the class and its bases that no derived class hides by one to the same type.
// s.operator double(), which a template makes. Null: none does.
symbol* conversion_made_for(const il_type* class_type, il_type* type, const il_type* declared = nullptr);

std::vector<il_routine*> conversion_functions(const il_type* class_type);

} // namespace fe
