// throw x, and throw alone, which passes on what was caught.
#include <algorithm>

#include "frontend/base/settings.h"
#include "frontend/classes/object.h"
#include "frontend/expressions/full_expression.h"
#include "frontend/expressions/scan_helpers.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/make_type.h"
#include "frontend/operands/conversion.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/statement.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

bool operand_follows() {
  switch (lex.curr_token) {
    case tok_semicolon: case tok_rparen: case tok_rbracket: case tok_rbrace: case tok_comma: case tok_colon:
    case tok_end_of_source:
      return false;
    default: return true;
  }
}

message_id refusal_of(il_type* type) {
  if (is_void_type(type)) return msg_throw_of_void;
  if (is_incomplete_type(type)) return msg_incomplete_type_not_allowed;
  il_type* pointee = is_pointer_type(type) ? skip_typerefs(type)->pointed_type : nullptr;
  return pointee && is_incomplete_type(pointee) && !is_void_type(pointee) && !is_function_type(pointee)
             ? msg_throw_of_incomplete_pointer : message_id{};
}

// A variable that doesn't live on behind the innermost "try", and is no parameter.
bool ends_with_throw(const operand& op) {
  const il_scope* function = scopes.curr_function_il_scope;
  if (!function || op.kind != ok_expression || op.expr->kind != enk_variable) return false;
  const il_variable* variable = op.expr->variable;
  const il_variable* parameter = function->parameters.first;
  while (parameter && parameter != variable) parameter = parameter->next;
  if (parameter || variable->is_handler_parameter) return false;
  const auto is_try = [](const stmt_stack_entry& entry) { return entry.kind == ssk_try_block; };
  const auto around = std::find_if(statements.stack.rbegin(), statements.stack.rend(), is_try);
  return around == statements.stack.rend() ||
         compare_positions(around->statement->position, variable->decl_position) < 0;
}

// The exception is a copy, which outlives the function.
il_throw_supplement* make_exception(operand& value) {
  if (!is_class_type(value.type)) convert_operand_value(value);
  if (value.kind == ok_error) return nullptr;
  const message_id m = refusal_of(value.type);
  if (m == msg_throw_of_incomplete_pointer && opt.microsoft_mode) warning_in_expr_at(m, value.start_position);
  else if (m) return error_on_operand(m, value), nullptr;
  il_type* type = rvalue_type_of(value.type);
  if (refuse_abstract_class(msg_abstract_class_object_not_allowed, type, value.start_position)) return nullptr;
  if (ends_with_throw(value)) let_go_of_local(value, type);
  if (!prep_initializer_operand(value, type, msg_bad_initializer_type)) return nullptr;
  il_throw_supplement* supplement = alloc_throw_supplement();
  supplement->type = type;
  supplement->dynamic_init = take_temporary(value);
  return supplement;
}

} // namespace

// throw-operator: 'throw' assignment-expression?
void scan_throw_operator(operand& op, uint32_t) {
  const source_position start = lex.curr_token_position;
  source_position end = lex.curr_token_end_position;
  get_token();
  operand value;
  const bool has_value = operand_follows();
  if (has_value) {
    scan_expr(value, prec_assignment);
    end = value.end_position;
  }
  message_id refusal = !opt.exceptions         ? msg_no_exception_support
                       : in_constant_context() ? msg_bad_constant_operator
                                               : message_id{};
  if (refusal) error_in_expr_at(refusal, start);
  else if (opt.embedded_cplusplus) soft_error_at(msg_exceptions_in_embedded_cplusplus, start);
  il_throw_supplement* supplement = has_value && !refusal ? make_exception(value) : nullptr;
  if (refusal || (has_value && !supplement)) {
    init_error_operand(op);
    return set_operand_positions(op, start, end);
  }
  il_expr_node* node = alloc_expr_node(enk_throw);
  node->type = void_type();
  node->throw_supplement = supplement;
  make_operand_from_expr(node, op);
  mark_runtime_value(op);
  set_operand_positions(op, start, end);
}

} // namespace fe
