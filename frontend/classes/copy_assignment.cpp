// The body of an assignment that nobody declared: each base and member takes its value from the other object's.
//
//     struct D : B { int n; S s[4]; };
//     D &D::operator=(const D &d) { B::operator=(d); n = d.n; for (i = 0; i < 4; ++i) s[i] = d.s[i]; return *this; }
#include "frontend/classes/constructor.h"

#include <algorithm>
#include <vector>

#include "frontend/diagnostics/report.h"
#include "frontend/expressions/build_operator.h"
#include "frontend/expressions/expression.h"
#include "frontend/expressions/scan_helpers.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/lifetime.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/operands/conversion.h"
#include "frontend/overloading/overload.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/statement.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

bool calls_assignment(const il_type* type) {
  const il_type* object = skip_typerefs(innermost_array_element_type(type));
  return is_class_type(object) && object->symbol->class_supplement->needs_copy_assignment;
}

// template <class T> S &operator=(T &) suits an object that isn't const better than the copy that a class has anyway.
bool may_call_template(const il_type* from) {
  const il_type* type = innermost_array_element_type(from);
  if (own_qualifiers(type) & tq_const || !is_class_type(type)) return false;
  for (symbol* s : overloads_of(own_class_member(skip_typerefs(type), opname_symbol_header(assignment_operator))))
    if (underlying_symbol(s)->kind == sk_function_template) return true;
  return false;
}

void variable_operand(il_variable* variable, operand& op) {
  make_variable_operand_for_symbol(variable, {error_position, error_position}, nullptr, op);
}

il_statement* finish_statement(operand& op) {
  return make_expression_statement(wrap_up_full_expression(make_node_from_operand(op)));
}

// Null: there is none, or several are equally good, as reported.
symbol* select_copy_assignment_operator(il_type* object, const arg_operand_list& from) {
  il_type* class_type = skip_typerefs(object);
  symbol* set = find_class_member(class_type, opname_symbol_header(assignment_operator), lookup_state(0));
  if (!set) return nullptr;
  std::vector<candidate_function> candidates;
  add_candidate_functions(set, {object, from}, candidates);
  drop_tolerated_candidates(candidates);
  bool error_involved = false;
  if (const candidate_function* best = select_best_candidate_functions(candidates, error_involved))
    return best->function;
  const bool is_const = own_qualifiers(from.first->operand.type) & tq_const;
  if (!error_involved)
    error_in_expr_at(!candidates.empty() ? msg_ambiguous_assignment_operator
                     : is_const          ? msg_no_assignment_operator_for_const
                                         : msg_no_assignment_operator,
                     error_position, class_type);
  return nullptr;
}

// What the class itself assigns with: a virtual function of a derived one would come back here.
void call_assignment(operand& to, operand& from, bool is_base) {
  const source_range range{error_position, error_position};
  arg_operand_list arguments{};
  append_arg_operand(from, arguments);
  symbol* chosen = select_copy_assignment_operator(to.type, arguments);
  if (!chosen) return drop_arg_operand_list(arguments);
  select_found_member(to, chosen, false, range, true, is_base);
  build_call(to, arguments, range.end);
}

il_statement* assignment(il_expr_node* to, il_expr_node* from, bool is_base = false);

il_statement* assignment_of_elements(il_expr_node* to, il_expr_node* from) {
  il_variable* i = make_variable(integer_type(target.size_t_int_kind), sc_auto, scopes.decl_scope_index);
  il_statement* loop = alloc_statement(stmk_for);
  loop->position = loop->end_position = error_position;
  auto build = [&](token_kind token, uint64_t value) {
    operand left, right;
    variable_operand(i, left);
    make_operand_from_expr(make_integer_operand(int64_t(value), target.size_t_int_kind), right);
    build_operator({token, error_position, left, &right});
    return make_node_from_operand(left);
  };
  auto element = [&](il_expr_node* array) {
    operand op, index;
    make_lvalue_operand_from_expr(array, op);
    variable_operand(i, index);
    build_operator({tok_lbracket, error_position, op, &index});
    return make_node_from_operand(op);
  };
  full_expr_context context(ek_normal);
  loop->for_loop->init_statement = make_expression_statement(build(tok_assign, 0));
  loop->expr = build(tok_lt, skip_typerefs(to->type)->array_bound);
  loop->for_loop->increment = build(tok_plus_assign, 1);
  mark_expr_value_discarded(loop->for_loop->increment);
  il_expr_node *target_element = element(to), *source_element = element(from);
  loop->body = assignment(target_element, source_element);
  return loop;
}

il_statement* assignment(il_expr_node* to, il_expr_node* from, bool is_base) {
  const bool is_array = is_array_type(to->type), is_call = calls_assignment(to->type) || may_call_template(from->type);
  if (!is_call && (is_array || is_class_type(to->type))) return make_bitwise_copy_statement(to, from);
  if (is_array) return assignment_of_elements(to, from);
  full_expr_context context(ek_normal);
  operand left, right;
  make_lvalue_operand_from_expr(to, left);
  make_lvalue_operand_from_expr(from, right);
  if (is_call) call_assignment(left, right, is_base);
  else build_operator({tok_assign, error_position, left, &right});
  return finish_statement(left);
}

void add(il_statement* statement) {
  statement->position = statement->end_position = error_position;
  add_statement_list(statement);
}

// False: the class has members that keep their first value, or a part that is copied bit by bit has.
bool check_members(const il_type* class_type) {
  bool is_reported = false;
  for (const il_field* field = class_type->first_field; field; field = field->next) {
    const il_type* type = innermost_array_element_type(field->type);
    const bool is_reference = is_reference_type(type);
    if (!is_reference && !(own_qualifiers(type) & tq_const)) continue;
    if (!is_reported) diag_first_line(sev_error, msg_bad_default_assignment, class_type->symbol->position);
    is_reported = true;
    diag_supplement(is_reference ? msg_reference_entity_item : msg_const_entity_item, field->symbol);
  }
  if (is_reported) end_diagnostic();
  bool is_assignable = !is_reported;
  const auto check_part = [&](const il_type* type) {
    const il_type* object = skip_typerefs(innermost_array_element_type(type));
    if (is_class_type(object) && !calls_assignment(object)) is_assignable &= check_members(object);
  };
  for (const il_base_class* base = class_type->class_supplement->base_classes; base; base = base->next)
    if (base->is_direct) check_part(base->type);
  for (const il_field* field = class_type->first_field; field; field = field->next) check_part(field->type);
  return is_assignable;
}

} // namespace

void assign_bases_and_members(il_routine* routine) {
  il_type* class_type = skip_typerefs(routine->type)->routine_supplement->this_class;
  const il_scope& function = *scopes.curr_function_il_scope;
  auto this_object = [&] {
    operand op;
    full_expr_context context(ek_normal);
    make_operand_from_expr(make_variable_operand(function.this_variable), op);
    dereference_operand(op);
    return make_node_from_operand(op);
  };
  auto other_object = [&] {
    operand op;
    full_expr_context context(ek_normal);
    variable_operand(function.parameters.first, op);
    return make_node_from_operand(op);
  };
  if (check_members(class_type)) {
    std::vector<il_base_class*> bases;                   // as written: another one may have brought a virtual base first
    for (il_base_class* base = class_type->class_supplement->base_classes; base; base = base->next)
      if (base->is_direct) bases.push_back(base);
    std::sort(bases.begin(), bases.end(), [](auto* a, auto* b) { return a->base_number < b->base_number; });
    for (il_base_class* base : bases)
      add(assignment(make_base_class_cast(this_object(), base), make_base_class_cast(other_object(), base), true));
    for (il_field* field = skip_unnamed_fields(class_type->first_field); field;
         field = skip_unnamed_fields(field->next))
      add(assignment(make_field_selection(this_object(), field), make_field_selection(other_object(), field)));
  }
  full_expr_context context(ek_normal);
  operand result;
  make_lvalue_operand_from_expr(this_object(), result);
  prep_initializer_operand(result, skip_typerefs(routine->type)->return_type, msg_bad_initializer_type);
  add_statement_at_stmt_pos(stmk_return, error_position)->expr = make_node_from_operand(result);
}

} // namespace fe
