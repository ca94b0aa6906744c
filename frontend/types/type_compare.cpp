#include "frontend/types/base_classes.h"
#include "frontend/types/type_compare.h"

#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/constant.h"
#include "frontend/il/entity.h"
#include "frontend/il/make_type.h"
#include "frontend/il/sized_type.h"
#include "frontend/nesting.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/promotion.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_size.h"
#include "frontend/types/type_test.h"
#include "frontend/types/type_walk.h"

namespace fe {
namespace {

bool kinds_match(type_kind a, type_kind b) {
  auto plain = [](type_kind kind) { return kind == tk_class ? tk_struct : kind; };
  return plain(a) == plain(b);
}

bool pointer_marks_match(const il_type* a, const il_type* b) {
  return a->is_reference == b->is_reference && a->is_rvalue_reference == b->is_rvalue_reference;
}

bool plain_integers_match(const il_type* a, const il_type* b) {
  return a->integer_kind == b->integer_kind &&
         (!sized_types_are_distinct() || is_sized_type(a) == is_sized_type(b)) &&
         a->is_wchar_t == b->is_wchar_t && a->is_char16_t == b->is_char16_t && a->is_char32_t == b->is_char32_t &&
         a->is_bool == b->is_bool;
}

bool vectors_match(il_type* a, il_type* b) {
  return a->element_count == b->element_count && a->size == b->size &&
         f_identical_types(a->element_type, b->element_type);
}

// Types that are alike but were declared with different alignments.
bool alignments_differ(const il_type* a, const il_type* b) {
  return is_gnu_mode() && a->kind != tk_array && a->kind != tk_routine && a->alignment != b->alignment &&
         !a->is_incomplete && !b->is_incomplete;
}

// An instance is made once. But in patterns, where Q is a parameter, Q<T> of one template is that of another.
bool classes_are_equivalent(const il_type* a, const il_type* b) {
  return a->is_nonreal && b->is_nonreal && are_same_stand_in(a, b);
}

// int f(struct s *); of C declares a struct s of its own, which is what other units call so.
bool may_be_completed_as(const il_type* a, const il_type* b) {
  return !is_cplusplus() && a->name && b->name && !strcmp(a->name, b->name) && (a->is_incomplete || b->is_incomplete);
}

// T and U are the same when they're at the same place.
bool parameters_match(const il_type* a, const il_type* b) {
  if (a->template_param_kind != b->template_param_kind) return false;
  if (a->template_param_kind == tpk_text) return !strcmp(a->alt_name, b->alt_name);
  const il_template_param_type_supplement &of_a = *a->template_param_supplement, &of_b = *b->template_param_supplement;
  return of_a.position == of_b.position && of_a.level == of_b.level;
}

calling_convention usual_convention(const il_type* routine_type) {
  const il_routine_type_supplement& own = *routine_type->routine_supplement;
  if (opt.microsoft_mode && own.has_ellipsis) return cc_cdecl;           // the caller alone knows its arguments
  return opt.microsoft_mode && own.this_class ? cc_thiscall : calling_convention(opt.default_calling_convention);
}

calling_convention effective_convention(const il_type* routine_type) {
  const calling_convention convention = routine_type->routine_supplement->calling_convention;
  return convention == cc_default ? usual_convention(routine_type) : convention;
}

} // namespace

calling_convention unusual_convention(const il_type* routine_type) {
  const calling_convention convention = effective_convention(routine_type);
  const bool is_usual = convention == usual_convention(routine_type) || convention == cc_cl_kernel_call;
  return is_usual || !(opt.microsoft_mode || is_gnu_mode()) ? cc_default : convention;
}

bool routine_conventions_equivalent(const il_type* a, const il_type* b) {
  return !(opt.microsoft_mode || is_gnu_mode()) || effective_convention(a) == effective_convention(b);
}

namespace {

bool routines_are_identical(il_type* a, il_type* b, uint32_t flags) {
  const il_routine_type_supplement &of_a = *a->routine_supplement, &of_b = *b->routine_supplement;
  if (of_a.this_qualifiers != of_b.this_qualifiers || of_a.has_ellipsis != of_b.has_ellipsis ||
      of_a.is_prototyped != of_b.is_prototyped)
    return false;
  if (of_a.this_class && of_b.this_class) {
    if (!f_identical_types(of_a.this_class, of_b.this_class, flags)) return false;
  } else if (of_a.this_class != of_b.this_class && !((flags & idf_member_matches_nonmember) && !of_a.this_qualifiers)) {
    return false;
  }
  if (!f_identical_types(a->return_type, b->return_type, flags)) return false;
  const il_param_type *p = of_a.param_types, *q = of_b.param_types;
  for (; p && q; p = p->next, q = q->next)
    if (p->is_pack != q->is_pack || !f_identical_types(p->type, q->type, flags | (is_cplusplus() ? uint32_t(idf_ignore_qualifiers) : 0u)))
      return false;
  return !p && !q && routine_conventions_equivalent(a, b);
}

bool identical(il_type* a, il_type* b, uint32_t flags) {
  if (a == b) return true;
  if ((a->kind == tk_typeref || b->kind == tk_typeref) && !(flags & idf_ignore_qualifiers) &&
      own_qualifiers(a) != own_qualifiers(b))
    return false;
  a = skip_typerefs(a);
  b = skip_typerefs(b);
  if (a == b) return true;
  if (!kinds_match(a->kind, b->kind)) return false;
  uint32_t inner = flags & ~idf_ignore_qualifiers;
  bool same = false;
  switch (a->kind) {
    case tk_error: case tk_void: case tk_unknown: same = true; break;
    case tk_integer: same = !a->is_enum && !b->is_enum && plain_integers_match(a, b); break;
    case tk_float: case tk_imaginary: case tk_complex: same = a->float_kind == b->float_kind; break;
    case tk_pointer:
      same = a->pointer_modifier == b->pointer_modifier &&
             ((flags & idf_ignore_pointer_marks) || pointer_marks_match(a, b)) &&
             identical(a->pointed_type, b->pointed_type, inner);
      break;
    case tk_routine: same = routines_are_identical(a, b, inner); break;
    case tk_array:
      same = array_bounds_equal(a, b) && identical(a->element_type, b->element_type, is_cplusplus() ? flags : inner);
      break;
    case tk_class: case tk_struct: case tk_union: same = classes_are_equivalent(a, b); break;
    case tk_ptr_to_member:
      same = identical(a->member_class_type, b->member_class_type, inner) &&
             identical(a->member_type, b->member_type, inner);
      break;
    case tk_vector: same = vectors_match(a, b); break;
    case tk_nullptr: same = a->is_incomplete == b->is_incomplete; break;
    case tk_template_param: same = parameters_match(a, b); break;
    case tk_typeref: break;
  }
  return same && !alignments_differ(a, b);
}

// A union that stands for any of its members in a call (GNU C).
bool transparent_union_accepts(const il_type* type, il_type* member_type) {
  if (type->kind != tk_union || !type->is_transparent_union) return false;
  for (il_field* field = type->first_field; field; field = field->next)
    if (f_types_are_compatible(field->type, member_type, cf_ignore_qualifiers)) return true;
  return false;
}

bool array_has_bound(const il_type* t) {
  return t->bound_is_expr || t->bound_is_dependent_constant || t->array_bound != 0;
}

bool compatible_routines(il_type* a, il_type* b, uint32_t flags, incompatible_conventions* list) {
  const il_routine_type_supplement &of_a = *a->routine_supplement, &of_b = *b->routine_supplement;
  uint32_t inner = flags & ~(cf_ignore_qualifiers | cf_unqualified_return);
  uint32_t return_flags = flags & cf_unqualified_return ? inner | cf_ignore_qualifiers : inner;
  if (!f_types_are_compatible_full(a->return_type, b->return_type, return_flags, list)) return false;
  if (!equivalent_param_type_lists(a, b, inner, list)) return false;
  if (!(flags & cf_ignore_object_qualifiers)) {
    if (of_a.this_qualifiers != of_b.this_qualifiers || !of_a.this_class != !of_b.this_class) return false;
    if (of_a.this_class && !f_types_are_compatible_full(of_a.this_class, of_b.this_class, inner, list)) return false;
  }
  if ((flags & cf_ignore_conventions) || routine_conventions_equivalent(a, b)) return true;
  if (!(flags & cf_record_conventions) || !list) return false;
  list->push_back({a, b});
  return true;
}

bool compatible(il_type* a, il_type* b, uint32_t flags, incompatible_conventions* list) {
  if (a == b) return true;
  nesting_level guard;
  if (!(flags & cf_ignore_qualifiers) && own_qualifiers(a) != own_qualifiers(b)) return false;
  a = skip_typerefs(a);
  b = skip_typerefs(b);
  if (a == b) return true;
  if ((flags & cf_accept_error) && (a->kind == tk_error || b->kind == tk_error)) return true;
  if (!kinds_match(a->kind, b->kind)) return false;
  uint32_t inner = flags & ~cf_ignore_qualifiers;
  bool fits = false;
  switch (a->kind) {
    case tk_error: case tk_void: case tk_nullptr: case tk_unknown: fits = true; break;
    case tk_integer:
      if ((a->is_enum || b->is_enum) && (is_cplusplus() || (flags & cf_strict_enum))) break;
      if (a->is_enum && b->is_enum && !opt.microsoft_mode && !(opt.gnu_c_mode && opt.gnu_version < 30400)) break;
      fits = plain_integers_match(a, b);
      break;
    case tk_float: case tk_imaginary: case tk_complex: fits = a->float_kind == b->float_kind; break;
    case tk_pointer:
      fits = a->pointer_modifier == b->pointer_modifier && pointer_marks_match(a, b) &&
             compatible(a->pointed_type, b->pointed_type, inner, list);
      break;
    case tk_routine: fits = compatible_routines(a, b, flags, list); break;
    case tk_array: {
      // In C only the memory is the whole array's.
      const type_qualifier_set differing = own_qualifiers(a->element_type) ^ own_qualifiers(b->element_type);
      const bool are_array_qualifiers = is_cplusplus() || !(differing & ~tq_address_space);
      if (!compatible(a->element_type, b->element_type, are_array_qualifiers ? flags : inner, list)) break;
      fits = array_bounds_equal(a, b) || (opt.vla_enabled && (a->is_vla || b->is_vla)) ||
             ((!is_cplusplus() || (flags & cf_typeof_and_bounds)) && (!array_has_bound(a) || !array_has_bound(b)));
      break;
    }
    case tk_class: case tk_struct: case tk_union:
      fits = classes_are_equivalent(a, b) || ((flags & cf_other_unit) && may_be_completed_as(a, b));
      break;
    case tk_ptr_to_member:
      fits = compatible(a->member_type, b->member_type, inner, list) &&
             ((flags & cf_ignore_ptm_class) || compatible(a->member_class_type, b->member_class_type, inner, list));
      break;
    case tk_vector: fits = vectors_match(a, b); break;
    case tk_template_param: fits = f_identical_types(a, b); break;
    case tk_typeref: break;
  }
  return fits && !alignments_differ(a, b);
}

void trace_answer(const char* test, bool answer) {
  if (trace.debug_level >= 5) fprintf(diag.debug_output_file, "%s: %s\n", test, answer ? "TRUE" : "FALSE");
}

} // namespace

bool f_identical_types(il_type* a, il_type* b, uint32_t flags) {
  bool answer = identical(a, b, flags);
  trace_answer("f_identical_types", answer);
  return answer;
}

bool f_identical_types_strict(il_type* a, il_type* b) {
  if (!f_identical_types(a, b)) return false;
  a = skip_typerefs(a);
  b = skip_typerefs(b);
  return is_cplusplus() || a->kind != tk_integer || a->is_enum || a->enum_type == b->enum_type;
}

bool f_types_are_compatible_full(il_type* a, il_type* b, uint32_t flags, incompatible_conventions* list) {
  bool answer = compatible(a, b, flags, list);
  trace_answer("f_types_are_compatible_full", answer);
  return answer;
}

bool array_bounds_equal(const il_type* a, const il_type* b) {
  if (a->is_vla || b->is_vla || a->bound_is_expr != b->bound_is_expr ||
      a->bound_is_dependent_constant != b->bound_is_dependent_constant)
    return false;
  if (a->bound_is_expr) return compare_expr_trees(a->array_bound_expr, b->array_bound_expr, 0);
  if (a->bound_is_dependent_constant) return constants_are_equal(a->array_bound_dependent, b->array_bound_dependent);
  return a->array_bound == b->array_bound;
}

bool integer_kinds_same_ignoring_sign(const il_type* a, const il_type* b) {
  auto unsigned_to_signed = [](const il_type* t) {
    integer_kind kind = skip_typerefs(t)->integer_kind;
    return kind <= ik_unsigned_char ? ik_char : integer_kind(kind - (kind % 2 == 0));
  };
  return unsigned_to_signed(a) == unsigned_to_signed(b);
}

// A declaration without a prototype promises promoted arguments, so a prototype matches it only when its
// parameter types don't change by promotion.
bool equivalent_param_type_lists(il_type* a, il_type* b, uint32_t flags, incompatible_conventions* list) {
  a = skip_typerefs(a);
  b = skip_typerefs(b);
  const il_routine_type_supplement &of_a = *a->routine_supplement, &of_b = *b->routine_supplement;
  if (of_a.has_ellipsis != of_b.has_ellipsis) {
    bool both_open = (of_a.has_ellipsis || !of_a.is_prototyped) && (of_b.has_ellipsis || !of_b.is_prototyped);
    if (!opt.gnu_c_mode || !both_open) return false;
  }
  const il_param_type *p = of_a.param_types, *q = of_b.param_types;
  bool promote = false;
  if (!is_cplusplus() && !of_a.is_prototyped && !of_b.is_prototyped) return true;
  if (of_a.is_prototyped != of_b.is_prototyped) {
    const il_routine_type_supplement &prototyped = of_a.is_prototyped ? of_a : of_b,
                                     &open = of_a.is_prototyped ? of_b : of_a;
    p = prototyped.param_types;
    q = open.has_definition_params ? open.param_types : p;
    promote = !(flags & cf_no_param_promotion);
  }
  for (; p && q; p = p->next, q = q->next) {
    if (p->is_pack != q->is_pack) return false;
    if (opt.spir_mode && spir_get_address_space(p->type) != spir_get_address_space(q->type)) return false;
    if ((flags & cf_param_qualifiers) && p->qualifiers != q->qualifiers) return false;
    il_type *p_type = skip_typerefs(p->type), *q_type = skip_typerefs(q->type);      // f(int) is f(const int)
    if (promote) q_type = skip_typerefs(type_after_default_argument_promotion(q_type));
    if (f_types_are_compatible_full(p_type, q_type, flags, list)) continue;
    if (!opt.gnu_c_mode || !(transparent_union_accepts(p_type, q_type) || transparent_union_accepts(q_type, p_type)))
      return false;
  }
  return !p && !q;
}

bool overload_distinguishable(symbol* existing, il_type* new_type, message_id& message) {
  traced t(5, "overload_distinguishable");
  const il_routine_type_supplement& added = *skip_typerefs(new_type)->routine_supplement;
  for (symbol* member : overloads_of(existing)) {
    const il_type* type = routine_type_of_symbol(member);
    if (!type || member->kind == sk_projection || member->kind == sk_namespace_projection) continue;
    const il_routine_type_supplement& present = *type->routine_supplement;
    bool both_members = added.this_class && present.this_class;
    if (both_members &&
        (added.this_qualifiers != present.this_qualifiers || !f_identical_types(added.this_class, present.this_class)))
      continue;
    if (added.has_ellipsis != present.has_ellipsis) continue;
    const il_param_type *p = added.param_types, *q = present.param_types;
    while (p && q && p->is_pack == q->is_pack &&         // f(int) is f(const int)
           f_types_are_compatible(skip_typerefs(p->type), skip_typerefs(q->type), cf_compare_typeof)) {
      p = p->next;
      q = q->next;
    }
    if (p || q) continue;
    message = !added.this_class == !present.this_class ? msg_overloads_differ_only_in_return_type
                                                       : msg_static_and_nonstatic_overloads;
    return false;
  }
  return true;
}

bool interchangeable_types(il_type* a, il_type* b) {
  traced t(5, "interchangeable_types");
  a = skip_typerefs(a);
  b = skip_typerefs(b);
  if (f_types_are_compatible(a, b, cf_accept_error)) return true;
  if (!kinds_match(a->kind, b->kind) || a->alignment != b->alignment) return false;
  if (a->kind == tk_integer) return opt.strict_mode ? integer_kinds_same_ignoring_sign(a, b) : a->size == b->size;
  if (!is_pointer_type(a) || !is_pointer_type(b)) return false;
  if (opt.named_address_spaces && pointee_address_space(a) != pointee_address_space(b)) return false;
  a = skip_typerefs(a->pointed_type);
  b = skip_typerefs(b->pointed_type);
  if ((is_void_type(a) && is_char_type(b)) || (is_void_type(b) && is_char_type(a))) return true;
  if (opt.microsoft_mode && !is_cplusplus() && !is_pointer_type(a) && !is_pointer_type(b)) return true;
  return opt.strict_mode ? f_types_are_compatible(a, b) : interchangeable_types(a, b);
}

// A type of the list catches it: the same, or a base of its class, also behind one pointer.
static bool accepts_exception(const il_exception_spec& list, il_type* thrown) {
  for (const il_exception_spec_type* t = list.types; t; t = t->next) {
    if (f_identical_types(t->type, thrown)) return true;
    const il_type *from = skip_typerefs(thrown), *to = skip_typerefs(t->type);
    if (from->kind == tk_pointer && to->kind == tk_pointer) {
      from = skip_typerefs(from->pointed_type);
      to = skip_typerefs(to->pointed_type);
    }
    if (!is_class_kind(from->kind) || !is_class_kind(to->kind)) continue;
    const il_base_class* base = find_base_class(from, to);
    if (base && !base->is_ambiguous && access_on_way(preferred_path(base)) == ak_public) return true;
  }
  return false;
}

// Functions that others take or give by pointer count, too.
static bool inner_specs_compatible(const il_type* a, const il_type* b) {
  a = pointee_of(a);
  b = pointee_of(b);
  return !a || !b || exception_specs_compatible(a, b);
}

bool exception_specs_compatible(const il_type* a, const il_type* b) {
  a = skip_typerefs(a);
  b = skip_typerefs(b);
  if (!opt.exceptions || a->kind != tk_routine || b->kind != tk_routine) return true;
  if (!inner_specs_compatible(a->return_type, b->return_type)) return false;
  const il_param_type *p = a->routine_supplement->param_types, *q = b->routine_supplement->param_types;
  for (; p && q; p = p->next, q = q->next)
    if (!inner_specs_compatible(p->type, q->type)) return false;
  const il_exception_spec* target = a->routine_supplement->exception_spec;
  const il_exception_spec* source = b->routine_supplement->exception_spec;
  if (!target) return true;
  if (!source) return false;
  for (const il_exception_spec_type* t = source->types; t; t = t->next)
    if (!accepts_exception(*target, t->type)) return false;
  return true;
}

// --- Composite types ---

namespace {

il_type* composite_routine(il_type* a, il_type* b) {
  const il_routine_type_supplement &of_a = *a->routine_supplement, &of_b = *b->routine_supplement;
  il_type* return_type = composite_type(a->return_type, b->return_type);
  if (of_a.is_prototyped != of_b.is_prototyped) {
    il_type* with_params = of_a.is_prototyped ? a : b;
    if (return_type == with_params->return_type) return with_params;
    il_type* result = make_routine_type_copy(with_params, true);
    result->return_type = return_type;
    return result;
  }
  std::vector<il_type*> params;
  bool is_a = return_type == a->return_type, is_b = return_type == b->return_type;
  for (il_param_type *p = of_a.param_types, *q = of_b.param_types; p && q; p = p->next, q = q->next) {
    bool qualifiers_differ = !is_cplusplus() && own_qualifiers(p->type) != own_qualifiers(q->type);
    il_type* p_type = qualifiers_differ ? skip_unqualified_typerefs(p->type) : p->type;
    il_type* q_type = qualifiers_differ ? skip_unqualified_typerefs(q->type) : q->type;
    il_type *p_plain = skip_typerefs(p_type), *q_plain = skip_typerefs(q_type);
    il_type* type = p_plain->kind == q_plain->kind ? composite_type(p_type, q_type)
                    : p_plain->kind == tk_union    ? p_type
                                                   : q_type;
    params.push_back(type);
    is_a &= type == p->type && (p->attributes || !q->attributes);
    is_b &= type == q->type && (q->attributes || !p->attributes);
  }
  if (is_a) return a;
  if (is_b) return b;
  il_type* result = make_routine_type_copy(a, true);
  result->return_type = return_type;
  il_param_type* param = result->routine_supplement->param_types;
  const il_param_type* other = of_b.param_types;
  for (il_type* type : params) {
    param->type = type;
    if (!param->attributes) param->attributes = other->attributes;
    param = param->next;
    other = other->next;
  }
  return result;
}

il_type* composite_array(il_type* a, il_type* b) {
  auto has_plain_bound = [](const il_type* t) {
    return !t->bound_is_expr && !t->bound_is_dependent_constant && !t->is_vla && t->array_bound;
  };
  const il_type* bounded = has_plain_bound(a) ? a : has_plain_bound(b) ? b : nullptr;
  if (!bounded && array_has_bound(a)) return a;
  if (!bounded && array_has_bound(b)) return b;
  il_type* element = composite_type(a->element_type, b->element_type);
  uint64_t bound = bounded ? bounded->array_bound : 0;
  if (element == a->element_type && a->array_bound == bound) return a;
  if (element == b->element_type && b->array_bound == bound) return b;
  return make_array_type(element, bound);
}

il_type* composite_pointer(il_type* a, il_type* b) {
  il_type* pointee = composite_type(a->pointed_type, b->pointed_type);
  if (pointee == a->pointed_type) return a;
  if (pointee == b->pointed_type) return b;
  if (a->is_reference) return a->is_rvalue_reference ? rvalue_reference_type(pointee) : reference_type(pointee);
  return make_pointer_type(pointee, a->pointer_modifier);
}

} // namespace

il_type* composite_type(il_type* a, il_type* b) {
  traced t(5, "composite_type");
  il_type *plain_a = skip_typerefs(a), *plain_b = skip_typerefs(b);
  if (plain_a == plain_b) return a;
  if (!kinds_match(plain_a->kind, plain_b->kind)) return error_type();
  il_type* result;
  switch (plain_a->kind) {
    case tk_pointer: result = composite_pointer(plain_a, plain_b); break;
    case tk_routine: result = composite_routine(plain_a, plain_b); break;
    case tk_array: result = composite_array(plain_a, plain_b); break;
    default: return a;
  }
  if (result == plain_a) return a;
  if (result == plain_b) return b;
  return make_qualified_type(result, own_qualifiers(a));
}

} // namespace fe
