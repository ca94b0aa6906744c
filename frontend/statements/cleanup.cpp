#include "frontend/statements/cleanup.h"

#include <algorithm>

#include "frontend/diagnostics/report.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/types/type_test.h"

namespace fe {

static void add_cleanup(il_variable* variable) {
  goto_checks& gotos = statements.gotos;
  statements.cleanups.push_back({variable, statements.stack.size() - 1});
  gotos.cleanups.push_back({variable, gotos.innermost_cleanup});
  gotos.innermost_cleanup = int32_t(gotos.cleanups.size()) - 1;
}

void note_cleanup(il_variable* variable) {
  if (variable->cleanup_routine) add_cleanup(variable);
}

void note_guard() { add_cleanup(nullptr); }

static il_expr_node* cleanup_call(il_variable* variable, const source_position& at) {
  if (!variable) {
    error_at(msg_not_supported, at, "jumps that leave __try in front of __finally, in C");
    return make_integer_operand(0, ik_int);
  }
  il_routine* routine = variable->cleanup_routine;
  const il_type* type = skip_typerefs(routine->type);
  const il_param_type* param = type->routine_supplement->param_types;
  il_expr_node *callee = make_routine_address_operand(routine), *address = make_variable_address_operand(variable);
  callee->next = param ? make_cast_if_needed(address, param->type) : address;
  il_expr_node* call = make_operation(eok_call, type->return_type, callee);
  mark_expr_value_discarded(call);
  return call;
}

void add_cleanup_calls(size_t outermost, const source_position& at) {
  if (!statements.reach.reachable) return;
  for (size_t i = statements.cleanups.size(); i-- > 0 && statements.cleanups[i].construct >= outermost;)
    add_statement_at_stmt_pos(stmk_expr, at)->expr = cleanup_call(statements.cleanups[i].variable, at);
}

void forget_cleanups(size_t outermost) {
  goto_checks& gotos = statements.gotos;
  for (; !statements.cleanups.empty() && statements.cleanups.back().construct >= outermost;
       statements.cleanups.pop_back())
    gotos.innermost_cleanup = gotos.cleanups[gotos.innermost_cleanup].outer;
}

// The calls for the variables that a jump leaves, in front of the statement.
static il_statement* calls_before(il_statement* s, const goto_checks::place& from, const goto_checks::place& to) {
  const std::vector<goto_checks::cleanup>& cleanups = statements.gotos.cleanups;
  std::vector<il_variable*> left;
  int32_t target = to.cleanup;
  for (int32_t i = from.cleanup; i != target;) {         // an outer one has the smaller number
    if (i < target) {
      target = cleanups[target].outer;
    } else {
      left.push_back(cleanups[i].variable);
      i = cleanups[i].outer;
    }
  }
  for (; !left.empty(); left.pop_back()) {
    il_statement* call = alloc_statement(stmk_expr);
    call->position = call->end_position = s->position;
    call->expr = cleanup_call(left.back(), s->position);
    call->next = s;
    s = call;
  }
  return s;
}

// goto *p becomes { if (p == &&a) { close(&f); goto a; } ... goto *p; } for all labels that leave something.
static il_statement* tests_before(il_statement* jump, const goto_checks::place& from) {
  std::vector<std::pair<il_label*, goto_checks::place>> labels(statements.gotos.labels.begin(),
                                                               statements.gotos.labels.end());
  std::sort(labels.begin(), labels.end(), [](auto& a, auto& b) { return a.second.number > b.second.number; });
  il_statement* first = jump;
  if (jump->expr->kind == enk_error) return first;
  for (const auto& [label, place] : labels) {
    if (!label->is_address_taken) continue;
    il_statement *direct = alloc_statement(stmk_goto), *block = alloc_statement(stmk_block);
    direct->position = direct->end_position = block->position = block->end_position = jump->position;
    direct->label = label;
    block->body = calls_before(direct, from, place);
    if (block->body == direct) continue;
    il_constant address{};
    init_constant(&address, ck_error);
    make_label_address_constant(label, &address);
    il_expr_node* value = jump->expr->kind == enk_constant ? make_constant_operand(jump->expr->constant)
                                                           : make_variable_operand(jump->expr->variable);
    value->next = make_cast_if_needed(make_constant_operand(shareable_constant(&address)), value->type);
    il_statement* test = alloc_statement(stmk_if);
    test->position = test->end_position = jump->position;
    test->expr = make_operation(eok_eq, integer_type(ik_int), value);
    test->body = block;
    test->next = first;
    first = test;
  }
  return first;
}

void add_cleanup_calls_of_gotos() {
  for (const goto_checks::jump& jump : statements.gotos.jumps) {
    if (!jump.block) continue;
    il_statement** place = &jump.block->body;            // of the jump, which may stand behind its value
    while ((*place)->next) place = &(*place)->next;
    if (!jump.label) *place = tests_before(*place, jump.at);
    else if (const auto to = statements.gotos.labels.find(jump.label); to != statements.gotos.labels.end())
      *place = calls_before(*place, jump.at, to->second);
  }
}

il_expr_node* value_before_cleanup(il_expr_node* value, const source_position& at) {
  if (!value || statements.cleanups.empty() || value->kind == enk_constant || value->kind == enk_error) return value;
  il_variable* kept = make_variable(value->type, sc_auto, scopes.decl_scope_index);
  kept->decl_position = at;
  il_dynamic_init* init = alloc_dynamic_init(dik_expression);
  init->variable = kept;
  init->expr = value;
  kept->init_kind = initk_dynamic;
  kept->dynamic_initializer = init;
  add_statement_at_stmt_pos(stmk_init, at)->dynamic_init = init;
  return make_variable_operand(kept);
}

} // namespace fe
