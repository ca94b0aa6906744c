#include "frontend/types/type_test.h"

#include "frontend/base/settings.h"
#include "frontend/il/entity.h"
#include "frontend/il/il_state.h"
#include "frontend/types/int_value.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Integer types that don't count as enumerations; null for others.
const il_type* plain_integer(const il_type* t) { return is_integral_non_enum_type(t) ? skip_typerefs(t) : nullptr; }

integer_kind kind_of(const il_type* integer) {
  return integer->kind == tk_integer ? integer->integer_kind : target.size_t_int_kind;
}

bool is_narrow_kind(integer_kind kind) { return kind <= ik_unsigned_char; }

bool has_character_mark(const il_type* t) {
  return t->kind == tk_integer && (t->is_wchar_t || t->is_char16_t || t->is_char32_t);
}

const il_type* array_element(const il_type* t) {
  t = skip_typerefs(t);
  return t->kind == tk_array ? t->element_type : nullptr;
}

} // namespace

il_type* innermost_array_element_type(const il_type* t) {
  while (const il_type* element = array_element(t)) t = element;
  return const_cast<il_type*>(t);
}

uint64_t innermost_element_count(const il_type* t) {
  uint64_t count = 1;
  for (; const il_type* element = array_element(t); t = element) count *= skip_typerefs(t)->array_bound;
  return count;
}

bool is_complete_object_type(const il_type* t) {
  t = skip_typerefs(t);
  return t->kind != tk_routine && !is_incomplete_type(t) &&
         !(is_cplusplus() && (t->kind == tk_void || is_reference_type(t)));
}

bool is_integral_non_enum_type(const il_type* t) {
  t = skip_typerefs(t);
  return t->kind == tk_integer && (opt.enum_types_are_integral || !t->is_enum);
}

bool is_signed_integral_type(const il_type* t) {
  return is_integral_type(t) && int_kind_is_signed(kind_of(skip_typerefs(t)));
}

bool is_char_type(const il_type* t) {
  t = plain_integer(t);
  return t && is_narrow_kind(kind_of(t)) && !has_character_mark(t) && !is_bool_type(t);
}

bool is_arithmetic_or_pointer_type(const il_type* t) { return is_arithmetic_type(t) || is_pointer_type(t); }

bool is_class_enum_or_template_param_type(const il_type* t) {
  t = skip_typerefs(t);
  return t->kind == tk_error || is_class_kind(t->kind) || t->kind == tk_template_param ||
         (opt.enum_overloading && is_enum_type(t));
}

bool is_void_pointer_type(const il_type* t) {
  if (!is_pointer_type(t)) return false;
  t = skip_typerefs(t)->pointed_type;
  return is_void_type(t) && type_qualifiers(t, false) == 0;
}

bool is_array_of_unspecified_bound(const il_type* t) {
  t = skip_typerefs(t);
  return t->kind == tk_array && !t->bound_is_dependent_constant && !t->bound_is_expr && !t->bound_was_written &&
         t->array_bound == 0;
}

bool is_vla_type(const il_type* t) {
  if (!il.header.vla_used) return false;
  for (t = skip_typerefs(t); t->kind == tk_array; t = skip_typerefs(t->element_type))
    if (t->is_vla) return true;
  return false;
}

bool is_character_array_type(const il_type* t) {
  const il_type* element = array_element(t);
  element = element ? plain_integer(element) : nullptr;
  if (!element) return false;
  integer_kind kind = kind_of(element);
  if (has_character_mark(element) || (is_narrow_kind(kind) && !is_bool_type(element))) return true;
  // Without keywords for them, wide characters are of plain integer types.
  if (!opt.wchar_t_keyword && kind == target.wchar_t_int_kind) return true;
  const bool is_unicode = kind == target.char16_t_int_kind || kind == target.char32_t_int_kind;
  return is_unicode && opt.uliterals && !opt.unicode_char_keywords;
}

bool is_volatile_or_has_volatile_class_type(const il_type* t) {
  t = innermost_array_element_type(t);
  if (type_qualifiers(t, false) & tq_volatile) return true;
  t = skip_typerefs(t);
  return is_class_kind(t->kind) && t->has_volatile_member;
}

bool exception_spec_is_empty(const il_type* routine_type) {
  if (!opt.exceptions) return true;
  const il_exception_spec* spec = skip_typerefs(routine_type)->routine_supplement->exception_spec;
  return spec && !spec->types;
}

bool routine_has_nothrow_guarantee(const il_routine* routine) {
  return routine->is_nothrow || routine->is_deleted || exception_spec_is_empty(routine->type);
}

} // namespace fe
