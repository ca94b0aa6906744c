// Questions about one type. Unless its comment says otherwise, a test looks through typedefs and
// qualifiers first: is_integral_type(const myint) is true. For pairs of types see types/type_compare.h.
//
// In SPIR mode size_t and ptrdiff_t can be opaque types; wherever an integer is accepted, they are too.
#pragma once
#include "frontend/base/settings.h"
#include "frontend/il/type.h"
#include "frontend/opencl/opencl_type.h"

namespace fe {

// --- Through typerefs ---

inline il_type* skip_typerefs(const il_type* t) {
  while (t->kind == tk_typeref) t = t->referenced_type;
  return const_cast<il_type*>(t);
}
il_type* skip_typerefs_base_type(const il_type* t);      // what the first type behind typerefs is derived from
template <class Stop> il_type* skip_typerefs_until(const il_type* t, Stop stop) {
  while (t->kind == tk_typeref && !stop(t)) t = t->referenced_type;
  return const_cast<il_type*>(t);
}
inline il_type* skip_to_qualified_typeref(const il_type* t) {
  return skip_typerefs_until(t, [](const il_type* r) { return r->qualifiers != 0; });
}
inline il_type* skip_to_opencl_type_name(const il_type* t) {
  return skip_typerefs_until(t, [](const il_type* r) { return r->is_opencl_type_name; });
}
inline il_type* skip_unnamed_typerefs(const il_type* t) {
  return skip_typerefs_until(t, [](const il_type* r) { return r->name != nullptr; });
}

il_type* innermost_array_element_type(const il_type* t); // strips all dimensions; the result may be a typeref
uint64_t innermost_element_count(const il_type* t);       // in all dimensions; 1: no array

// --- Kinds ---

inline bool has_kind(const il_type* t, type_kind kind) { return skip_typerefs(t)->kind == kind; }
inline bool is_error_type(const il_type* t) { return has_kind(t, tk_error); }
inline bool is_void_type(const il_type* t) { return has_kind(t, tk_void); }
inline bool is_real_floating_type(const il_type* t) { return has_kind(t, tk_float); }
inline bool is_imaginary_type(const il_type* t) { return has_kind(t, tk_imaginary); }
inline bool is_complex_type(const il_type* t) { return has_kind(t, tk_complex); }
inline bool is_function_type(const il_type* t) { return has_kind(t, tk_routine); }
inline bool is_array_type(const il_type* t) { return has_kind(t, tk_array); }
inline bool is_vector_type(const il_type* t) { return has_kind(t, tk_vector); }
inline uint32_t width_of(const il_type* t) { return is_vector_type(t) ? skip_typerefs(t)->element_count : 1; }
inline il_type* element_of(il_type* t) { return is_vector_type(t) ? skip_typerefs(t)->element_type : t; }
inline int32_t vector_type_element_count(const il_type* t) {
  return is_vector_type(t) ? int32_t(skip_typerefs(t)->element_count) : -1;
}
inline bool is_nullptr_type(const il_type* t) { return has_kind(t, tk_nullptr); }
inline bool is_union_type(const il_type* t) { return has_kind(t, tk_union); }
inline bool is_ptr_to_member_type(const il_type* t) { return has_kind(t, tk_ptr_to_member); }
// What a pointer or a pointer to a member leads to; null: it's neither.
inline il_type* pointee_of(const il_type* t) {
  t = skip_typerefs(t);
  return t->kind == tk_pointer ? t->pointed_type : t->kind == tk_ptr_to_member ? t->member_type : nullptr;
}
// int * and char *, int S::* and char S::*: only what they lead to can differ.
inline bool point_alike(const il_type* a, const il_type* b) {
  a = skip_typerefs(a);
  b = skip_typerefs(b);
  if (a->kind == tk_ptr_to_member && b->kind == tk_ptr_to_member)
    return skip_typerefs(a->member_class_type) == skip_typerefs(b->member_class_type);
  return a->kind == tk_pointer && b->kind == tk_pointer;
}
inline bool is_template_param_type(const il_type* t) { return has_kind(t, tk_template_param); }
inline bool is_class_type(const il_type* t) { return is_class_kind(skip_typerefs(t)->kind); }
inline bool is_struct_or_class_type(const il_type* t) { return is_class_type(t) && !is_union_type(t); }
inline bool is_array_or_class_type(const il_type* t) { return is_array_type(t) || is_class_type(t); }
inline bool is_floating_type(const il_type* t) {
  type_kind kind = skip_typerefs(t)->kind;
  return kind == tk_float || kind == tk_complex || kind == tk_imaginary;
}
inline bool is_complex_or_imaginary_type(const il_type* t) { return is_floating_type(t) && !is_real_floating_type(t); }

// An instance of a class template gets its members when somebody asks whether it has them, or how large an array of it is.
void complete_class_instance(il_type* class_type);       // (templates/)
inline bool is_incomplete_type(const il_type* t) {
  il_type* type = skip_typerefs(t);
  if (!type->is_incomplete) return false;
  il_type* object = type;
  while (object->kind == tk_array) object = skip_typerefs(object->element_type);
  if (object->is_incomplete && is_class_kind(object->kind)) complete_class_instance(object);
  return type->is_incomplete;
}
bool is_complete_object_type(const il_type* t);

// --- Integers and arithmetic ---

inline bool is_integral_type(const il_type* t) { return has_kind(t, tk_integer); }      // enums too
inline bool is_enum_type(const il_type* t) { t = skip_typerefs(t); return t->kind == tk_integer && t->is_enum; }
inline bool is_scoped_enum_type(const il_type* t) {
  t = skip_typerefs(t);
  return t->kind == tk_integer && t->is_scoped_enum;
}
inline bool is_bool_type(const il_type* t) { t = skip_typerefs(t); return t->kind == tk_integer && t->is_bool; }
bool is_integral_non_enum_type(const il_type* t);        // in C and its like an enum counts as an integer
inline bool is_integral_non_scoped_enum_type(const il_type* t) {
  return is_integral_type(t) && !is_scoped_enum_type(t);
}
bool is_signed_integral_type(const il_type* t);
bool is_char_type(const il_type* t);                     // char, signed char, unsigned char
inline bool is_arithmetic_type(const il_type* t) { return is_integral_type(t) || is_floating_type(t); }
inline bool is_arithmetic_non_scoped_enum_type(const il_type* t) {
  return is_arithmetic_type(t) && !is_scoped_enum_type(t);
}
bool is_arithmetic_or_pointer_type(const il_type* t);    // not references
bool is_class_enum_or_template_param_type(const il_type* t);

// --- Pointers and references: one kind, told apart by flags ---

inline bool is_ptr_or_ref_type(const il_type* t) { return has_kind(t, tk_pointer); }
inline bool is_pointer_type(const il_type* t) {
  t = skip_typerefs(t);
  return t->kind == tk_pointer && !t->is_reference;
}
inline bool is_reference_type(const il_type* t) {
  t = skip_typerefs(t);
  return t->kind == tk_pointer && t->is_reference;
}
inline bool is_lvalue_reference_type(const il_type* t) {
  return is_reference_type(t) && !skip_typerefs(t)->is_rvalue_reference;
}
inline bool is_rvalue_reference_type(const il_type* t) {
  return is_reference_type(t) && skip_typerefs(t)->is_rvalue_reference;
}
bool is_void_pointer_type(const il_type* t);             // to void without any qualifier

// --- Arrays ---

bool is_array_of_unspecified_bound(const il_type* t);
bool is_vla_type(const il_type* t);                      // in some dimension
bool is_character_array_type(const il_type* t);          // any of them

// --- Classes and templates ---

inline bool is_abstract_class_type(const il_type* t) {
  t = skip_typerefs(t);
  return is_class_kind(t->kind) && t->is_abstract;
}
bool is_volatile_or_has_volatile_class_type(const il_type* t);

bool exception_spec_is_empty(const il_type* routine_type);
bool routine_has_nothrow_guarantee(const il_routine* routine);

} // namespace fe
