#include "frontend/types/promotion.h"

#include <utility>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/make_type.h"
#include "frontend/il/sized_type.h"
#include "frontend/types/target.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {

// The first of int, unsigned int and so on that has all of its values; of enum E : char, what a char becomes.
static il_type* promoted_enumeration(const il_type* type) {
  const bool is_wide = type->size > target.int_type.size;
  if (il_type* given = type->integer_supplement->underlying_type) return type_after_integral_promotion(given);
  bool fits = true;
  for (const il_constant* c = type->enumerators; c; c = c->next)
    fits &= c->kind != ck_integer || !is_integral_type(c->type) || is_signed_integral_type(c->type) ||
            (is_wide ? int64_t(c->integer_value) : int32_t(c->integer_value)) >= 0;
  if (!is_wide) return integer_type(fits ? ik_int : ik_unsigned_int);
  if (!fits) return integer_type(type->integer_kind);
  return integer_type(type->integer_kind == ik_unsigned_long        ? ik_long
                      : type->integer_kind == ik_unsigned_long_long ? ik_long_long
                                                                    : type->integer_kind);
}

il_type* type_after_integral_promotion(il_type* type) {
  traced entry(5, "type_after_integral_promotion");
  il_type* t = skip_typerefs(type);
  if (t->kind != tk_integer) return type;                                  // vectors are never promoted
  if (t->is_bool) return integer_type(ik_int);
  if (t->is_enum && t->is_scoped_enum) return type;
  if (is_cplusplus() && t->is_enum) return promoted_enumeration(t);
  if (is_cplusplus() && (t->is_wchar_t || t->is_char16_t || t->is_char32_t))
    return integer_type(t->size < target.int_type.size ? ik_int : t->integer_kind);
  bool old_c = opt.source_dialect == dialect_old_c;
  switch (t->integer_kind) {
    case ik_char:
      if (target.plain_char_is_signed) return integer_type(ik_int);
      [[fallthrough]];
    case ik_unsigned_char: return integer_type(old_c || target.int_type.size == 1 ? ik_unsigned_int : ik_int);
    case ik_signed_char: case ik_short: return integer_type(ik_int);
    case ik_unsigned_short:
      return integer_type(old_c || target.int_type.size <= target.short_type.size ? ik_unsigned_int : ik_int);
    case ik_int: return is_sized_type(t) ? integer_type(ik_int) : type;
    default: return type;
  }
}

il_type* type_after_default_argument_promotion(il_type* type) {
  il_type* t = skip_typerefs(type);
  if (is_integral_type(type)) return type_after_integral_promotion(type);
  if (t->kind == tk_float && t->float_kind == fk_float) return float_type(fk_double);
  if (t->kind == tk_imaginary && t->float_kind == fk_float) return imaginary_type(fk_double);
  return type;
}

il_type* make_pointer_to_pointee_type(il_type* type) { return make_pointer_type(skip_typerefs_base_type(type)); }

il_type* base_type_of_derived(il_type* type) {
  switch (type->kind) {
    case tk_pointer: return type->pointed_type;
    case tk_array: return type->element_type;
    case tk_routine: return type->return_type;
    case tk_typeref: return type->referenced_type;
    case tk_ptr_to_member: return type->member_type;
    default: return nullptr;
  }
}

il_type* skip_typerefs_base_type(const il_type* type) { return base_type_of_derived(skip_typerefs(type)); }

static il_type* pointer_like(const il_type* pointer, il_type* pointee) {
  pointer = skip_typerefs(pointer);
  return pointer->kind == tk_pointer ? make_pointer_type(pointee)
                                     : make_ptr_to_member_type(pointee, pointer->member_class_type);
}

bool merge_pointee_qualifiers(il_type*& wide, il_type*& narrow, type_qualifier_set& both) {
  const auto space_of = [](const il_type* type) {                        // an array lies where its elements are
    return without_private(type_qualifiers(type, false)) & tq_address_space;
  };
  if (space_of(wide) != space_of(narrow) && !address_space_included_in(space_of(wide), space_of(narrow)))
    std::swap(wide, narrow);
  both = ((own_qualifiers(wide) | own_qualifiers(narrow)) & ~tq_address_space) | space_of(wide);
  return space_of(wide) == space_of(narrow) || address_space_included_in(space_of(wide), space_of(narrow));
}

// What both point to: each level has the qualifiers of both. `gains`: one of them has fewer.
static il_type* composite_pointee(il_type* a, il_type* b, bool& gains) {
  type_qualifier_set both;
  if (!merge_pointee_qualifiers(a, b, both)) return nullptr;
  bool inner_gains = false;
  il_type* type;
  if (point_alike(a, b)) {
    type = composite_pointee(pointee_of(a), pointee_of(b), inner_gains);
    if (!type || pointee_address_space(a) != pointee_address_space(b)) return nullptr;
    type = pointer_like(a, type);
    if (inner_gains) both |= tq_const; // else a pointer could be stored that drops qualifiers
  } else {
    if (!f_types_are_compatible(a, b, cf_accept_error | cf_ignore_qualifiers)) return nullptr;
    type = own_qualifiers(a) ? skip_typerefs(a) : a;
  }
  gains = inner_gains || own_qualifiers(a) != both || own_qualifiers(b) != both;
  return both ? make_qualified_type(type, both) : type;
}

il_type* composite_pointer_type(il_type* a, il_type* b) {
  bool gains;
  il_type* pointee = composite_pointee(pointee_of(a), pointee_of(b), gains);
  return pointee ? pointer_like(a, pointee) : nullptr;
}

} // namespace fe
