#include "frontend/declarations/auto_type.h"

#include "frontend/declarations/decl_state.h"
#include "frontend/il/make_type.h"
#include "frontend/operands/conversion.h"
#include "frontend/operands/conversion_test.h"
#include "frontend/operands/expr_stack.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {

bool contains_auto(const il_type* type) {
  for (;;) {
    type = skip_typerefs(type);
    if (type->kind == tk_pointer) type = type->pointed_type;
    else if (type->kind == tk_array) type = type->element_type;
    else if (type->kind == tk_routine) type = type->return_type;
    else if (type->kind == tk_ptr_to_member) type = type->member_type;
    else return type->kind == tk_unknown;
  }
}

void refuse_unknown_auto(decl_parse_state& state) {
  if (!state.has_auto_type || !contains_auto(state.declared_type)) return;
  error_at(msg_auto_not_allowed_here, state.auto_position);
  state.declared_type = error_type();
}

// The declared type with the actual one in the place of "auto"; null: they don't fit. Qualifiers that both have are
// the declarator's.
static il_type* fill_in(il_type* declared, il_type* actual, il_type*& deduced) {
  const type_qualifier_set own = own_qualifiers(declared);
  il_type* pattern = skip_typerefs(declared);
  il_type* result;
  if (pattern->kind == tk_unknown) {
    const type_qualifier_set rest = own_qualifiers(actual) & ~own & (address_space_of(own) ? ~tq_address_space : ~0);
    result = deduced = rest ? make_qualified_type(skip_typerefs(actual), rest) : skip_typerefs(actual);
  } else if (pattern->kind == tk_pointer && is_pointer_type(actual)) {
    il_type* object = skip_typerefs(actual)->pointed_type;
    if (is_function_type(object) && own_qualifiers(pattern->pointed_type)) return nullptr;
    result = fill_in(pattern->pointed_type, object, deduced);
    if (result) result = make_pointer_type(result);
  } else if (pattern->kind == tk_ptr_to_member && is_ptr_to_member_type(actual)) {
    result = fill_in(pattern->member_type, skip_typerefs(actual)->member_type, deduced);
    if (result) result = make_ptr_to_member_type(result, pattern->member_class_type);
  } else if (pattern->kind == tk_routine && is_function_type(actual)) {  // whose parameters the conversion compares
    if (il_type* given = fill_in(pattern->return_type, skip_typerefs(actual)->return_type, deduced)) {
      result = make_routine_type_copy(pattern, false);
      result->return_type = given;
    } else {
      result = nullptr;
    }
  } else {
    return nullptr;
  }
  return result && own ? make_qualified_type(result, own) : result;
}

// What a variable becomes that takes such an object or value.
static il_type* fill_in_whole(il_type* declared, il_type* actual, bool is_lvalue, il_type*& deduced) {
  if (!is_reference_type(declared))
    return fill_in(declared, skip_typerefs(actual), deduced);  // of a const object, too, this is a copy
  il_type* pattern = skip_typerefs(declared)->pointed_type;
  il_type* object = fill_in(pattern, actual, deduced);
  if (!object) return nullptr;
  const bool takes_all = skip_typerefs(pattern)->kind == tk_unknown && !own_qualifiers(pattern);
  const bool is_rvalue_reference =
      is_rvalue_reference_type(declared) && !(takes_all && is_lvalue);  // auto &&r = x; is int &
  return is_rvalue_reference ? rvalue_reference_type(object) : reference_type(object);
}

// auto (*p)(int) = f; with several f: the one that fits says what "auto" is.
static il_type* fill_in_for_one(il_type* declared, const operand& functions, il_type*& deduced) {
  const bool takes_function = is_reference_type(declared) && functions.state == os_function;       // &f is a value
  il_type *found = nullptr, *of_found = nullptr;
  for (symbol* s : overloads_of(underlying_symbol(functions.symbol))) {
    const symbol* function = underlying_symbol(s);
    if (function->kind == sk_function_template) return nullptr;
    il_type *type = function->routine->type, *of_this = nullptr;
    if (il_type* own = skip_typerefs(type)->routine_supplement->this_class) type = make_ptr_to_member_type(type, own);
    else if (!takes_function) type = make_pointer_type(type);
    type = fill_in_whole(declared, type, takes_function, of_this);
    user_conversion_info conversion;
    if (!type || !find_conversion(functions, type, co_initialization, conversion) || conversion.function != s) continue;
    if (found) return nullptr;
    found = type, of_found = of_this;
  }
  if (found) deduced = of_found;
  return found;
}

il_type* deduce_auto_type(il_type* declared, operand& initializer, il_type*& deduced) {
  il_type* known = deduced;
  il_type* type =
      initializer.kind == ok_indefinite_function ? fill_in_for_one(declared, initializer, deduced) : nullptr;
  if (!type) {
    const bool is_reference = is_reference_type(declared),
               is_lvalue = initializer.state == os_lvalue && !initializer.is_xvalue;
    const bool is_taken_whole = is_reference || is_class_type(initializer.type);
    if (!is_taken_whole || initializer.kind == ok_indefinite_function) convert_operand_value(initializer);
    if (initializer.kind == ok_error) return error_type();
    type = fill_in_whole(declared, initializer.type, is_lvalue, deduced);
  }
  const il_type* object = type && is_reference_type(type) ? skip_typerefs(type)->pointed_type : type;
  if (!object || is_void_type(object)) {                   // auto *p = (void *)0; is right
    error_on_operand(msg_cannot_deduce_auto, initializer);
    return error_type();
  }
  if (known && !f_identical_types(known, deduced)) error_in_expr_at(msg_auto_type_differs, initializer.start_position, deduced, known);
  return type_with_alignment_of(type, declared);
}

} // namespace fe
