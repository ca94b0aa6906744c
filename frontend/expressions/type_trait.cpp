// What programs ask of types: __is_pod(T), __is_base_of(A, B).
#include "frontend/base/settings.h"
#include "frontend/classes/class_layout.h"
#include "frontend/declarations/type_name.h"
#include "frontend/expressions/scan_helpers.h"
#include "frontend/il/entity.h"
#include "frontend/il/make_type.h"
#include "frontend/operands/conversion_test.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// None of the functions, or of those in the set, may throw.
bool is_nothrow(const symbol* s, bool only_default) {
  const bool is_set = s->kind == sk_overloaded_function;
  for (const symbol* f = is_set ? s->overloads : s; f; f = is_set ? f->next_in_scope : nullptr) {
    if (f->kind == sk_function_template) continue;
    const il_param_type* first = skip_typerefs(f->routine->type)->routine_supplement->param_types;
    const bool is_meant = only_default ? !first || first->has_default_arg : first && is_reference_type(first->type);
    if (is_meant && !routine_has_nothrow_guarantee(f->routine)) return false;
  }
  return true;
}

bool class_has_trait(token_kind trait, const il_type* t, type_qualifier_set qualifiers) {
  const class_symbol_supplement& c = *t->symbol->class_supplement;
  const bool copies = !c.needs_copy_constructor && !c.has_own_copy_constructor;
  const bool assigns = !c.needs_copy_assignment && !c.has_own_copy_assignment;
  const bool begins = !c.needs_construction && !(c.constructors && !c.has_default_constructor);
  switch (trait) {
    case tok_has_assign:
    case tok_has_nothrow_assign:
    case tok_has_trivial_assign:
    case tok_has_trivial_move_assign:
    case tok_has_nothrow_move_assign: return assigns && !(qualifiers & tq_const);
    case tok_has_copy:
    case tok_has_nothrow_copy: return copies || (c.constructors && is_nothrow(c.constructors, false));
    case tok_has_trivial_copy: case tok_has_trivial_move_constructor: return copies;
    case tok_has_nothrow_constructor: return begins || (c.constructors && is_nothrow(c.constructors, true));
    case tok_has_trivial_constructor: return begins;
    case tok_has_trivial_destructor: return !c.needs_destruction;
    case tok_has_user_destructor: return c.destructor && !c.destructor->routine->is_compiler_generated;
    case tok_has_virtual_destructor: return c.destructor && c.destructor->routine->is_virtual;
    case tok_is_abstract: return t->is_abstract;
    case tok_is_class: return t->kind != tk_union;
    case tok_is_empty: return is_empty_class_type(t);
    case tok_is_pod: return !c.is_no_pod;
    case tok_is_polymorphic: return t->has_virtual_functions;
    case tok_is_union: return t->kind == tk_union;
    case tok_is_trivial: case tok_is_literal_type: return copies && assigns && begins && !c.needs_destruction;
    case tok_is_standard_layout: return !c.is_no_pod || !t->is_dynamic;
    case tok_is_trivially_copyable: return copies && assigns && !c.needs_destruction;
    case tok_is_sealed: return t->is_final;
    default: return false;
  }
}

bool has_trait(token_kind trait, il_type* type) {
  const type_qualifier_set qualifiers = own_qualifiers(type);
  if (trait == tok_is_trivial || trait == tok_is_standard_layout || trait == tok_is_literal_type)
    type = innermost_array_element_type(type);
  const il_type* t = skip_typerefs(type);
  if (is_class_kind(t->kind)) return class_has_trait(trait, t, qualifiers);
  const bool is_object = t->kind != tk_routine && !is_reference_type(t);
  switch (trait) {
    case tok_has_assign:
    case tok_has_nothrow_assign:
    case tok_has_trivial_assign:
    case tok_has_trivial_move_assign:
    case tok_has_nothrow_move_assign: return !opt.microsoft_mode && is_object && !(qualifiers & tq_const);
    case tok_has_copy:
    case tok_has_nothrow_copy:
    case tok_has_trivial_copy:
    case tok_has_trivial_destructor:
    case tok_has_trivial_move_constructor: return !opt.microsoft_mode && t->kind != tk_routine;
    case tok_has_nothrow_constructor: case tok_has_trivial_constructor: case tok_is_pod: case tok_is_trivially_copyable:
      return !opt.microsoft_mode && is_object;
    case tok_is_enum: return is_enum_type(t);
    case tok_is_trivial: case tok_is_standard_layout: case tok_is_literal_type: return is_object && t->kind != tk_void;
    case tok_is_sealed: return true;
    default: return false;
  }
}

bool needs_members(token_kind trait) {
  return trait != tok_is_class && trait != tok_is_enum && trait != tok_is_union;
}

bool types_have_trait(token_kind trait, il_type* first, il_type* second) {
  if (trait == tok_is_base_of) {
    const il_type *a = skip_typerefs(first), *b = skip_typerefs(second);
    return is_class_kind(a->kind) && is_class_kind(b->kind) && (a == b || base_class_of_type(b, a));
  }
  operand value;
  make_object_operand(first, value);
  user_conversion_info found;
  return !is_void_type(second) && find_conversion(value, second, co_initialization, found);
}

} // namespace

void scan_type_trait(operand& op, uint32_t) {
  const token_kind trait = lex.curr_token;
  const source_position start = lex.curr_token_position;
  get_token();
  if (lex.curr_token != tok_lparen) {
    error_here_and_flush_tokens(msg_exp_lparen);
    return init_error_operand(op);
  }
  open_bracket bracket(tok_rparen);
  il_type *first = type_name(), *second = nullptr;
  if (trait == tok_is_base_of || trait == tok_is_convertible_to) {
    required_token(tok_comma, msg_exp_comma);
    second = type_name();
  }
  const source_position end = bracket.close(msg_exp_rparen);
  const il_type* object = skip_typerefs(innermost_array_element_type(first));
  if (is_class_kind(object->kind) && !second && needs_members(trait) && is_incomplete_type(object)) {
    error_in_expr_at(msg_incomplete_class_not_allowed, start);
    init_error_operand(op);
  } else {
    make_int_constant_operand(second ? types_have_trait(trait, first, second) : has_trait(trait, first), op);
    op.type = op.constant.type = bool_type();
  }
  set_operand_positions(op, start, end);
}

} // namespace fe
