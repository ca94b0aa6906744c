#include "frontend/statements/cleanup.h"

#include "frontend/il/alloc.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/operation.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/types/type_test.h"

namespace fe {

void note_cleanup(il_variable* variable) {
  if (variable->cleanup_routine) statements.cleanups.push_back({variable, statements.stack.size() - 1});
}

void add_cleanup_calls(size_t outermost, const source_position& at) {
  if (!statements.reach.reachable) return;
  for (size_t i = statements.cleanups.size(); i-- > 0 && statements.cleanups[i].construct >= outermost;) {
    il_variable* variable = statements.cleanups[i].variable;
    il_routine* routine = variable->cleanup_routine;
    const il_type* type = skip_typerefs(routine->type);
    const il_param_type* param = type->routine_supplement->param_types;
    il_expr_node *callee = make_routine_address_operand(routine), *address = make_variable_address_operand(variable);
    callee->next = param ? make_cast_if_needed(address, param->type) : address;
    il_expr_node* call = make_operation(eok_call, type->return_type, callee);
    mark_expr_value_discarded(call);
    add_statement_at_stmt_pos(stmk_expr, at)->expr = call;
  }
}

void forget_cleanups(size_t outermost) {
  while (!statements.cleanups.empty() && statements.cleanups.back().construct >= outermost) statements.cleanups.pop_back();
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
