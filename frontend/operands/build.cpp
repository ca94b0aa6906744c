#include "frontend/operands/build.h"

#include "frontend/classes/object.h"
#include "frontend/folding/fold.h"
#include "frontend/expressions/expression.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/copy.h"
#include "frontend/il/entity.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/operands/check.h"
#include "frontend/operands/conversion.h"
#include "frontend/operands/expr_stack.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

void set_error(operand& result) {
  init_operand(ok_error, result);
  result.type = error_type();
}

// Whether a constant operand makes a constant result; pointers only where a constant is wanted.
bool may_fold(expr_operator_kind op) {
  return (op != eok_padd && op != eok_psubtract) || exprs.expr_stack_top->fold_to_constant;
}

// False: the operation has to be built. An error constant became an error operand.
bool take_folded(const il_constant& constant, const folding& f, operand& result) {
  if (f.not_folded) return false;
  make_operand_from_constant(&constant, result);
  return true;
}

bool constant_was_required(operand& result, const source_position& at) {
  if (!constant_is_required()) return false;
  error_in_expr_at(msg_expr_not_constant, at);
  set_error(result);
  return true;
}

void warn_of_index(const il_expr_node* node, const source_position& at) {
  bool at_bound;
  message_id m{};
  if (!index_within_array_bound(node, at_bound, m)) warning_in_expr_at(m, at);
}

} // namespace

void fold_pointer_operand_to_address(operand& op) {
  if (op.kind != ok_expression || op.state != os_rvalue || !is_pointer_type(op.type)) return;
  il_constant address{};
  if (!fold_address_constant(op.expr, &address)) return;
  operand saved = op;
  make_operand_from_constant(&address, op);
  copy_operand_attributes(op, saved);
}

// --- Without folding ---

void make_unary_operation_operand(expr_operator_kind op, operand& operand, il_type* type, fe::operand& result) {
  if (op == eok_error || operand.kind == ok_error) return set_error(result);
  il_expr_node* node = make_node_from_operand(operand);
  node->next = nullptr;
  make_operand_from_expr(make_operation(op, type, node), result);
}

void make_binary_operation_operand(expr_operator_kind op, operand& left, operand& right, il_type* type,
                                   operand& result) {
  if (op == eok_error || left.kind == ok_error || right.kind == ok_error) return set_error(result);
  il_expr_node *first = make_node_from_operand(left), *second = make_node_from_operand(right);
  first->next = second;
  second->next = nullptr;
  make_operand_from_expr(make_operation(op, type, first), result);
}

// --- Folding when it can be done ---

void make_folded_unary_operand(expr_operator_kind op, operand& operand, il_type* type, const source_position& at,
                               fe::operand& result) {
  if (op == eok_error || operand.kind == ok_error) return set_error(result);
  bool is_not_ice = operand.is_not_ice, is_runtime_value = operand.is_runtime_value;
  fold_pointer_operand_to_address(operand);
  il_constant constant{};
  folding f = folding_in_expr(at);
  bool folded = false;
  if (operand.kind == ok_constant) {
    unary_operation(op, &operand.constant, type, &constant, f);
    folded = take_folded(constant, f, result);
  }
  if (!folded && !constant_was_required(result, at)) make_unary_operation_operand(op, operand, type, result);
  result.is_not_ice |= is_not_ice;
  result.is_runtime_value |= is_runtime_value;
}

void make_folded_binary_operand(expr_operator_kind op, operand& left, operand& right, il_type* type,
                                const source_position& at, operand& result) {
  if (op == eok_error || left.kind == ok_error || right.kind == ok_error) return set_error(result);
  bool is_not_ice = left.is_not_ice || right.is_not_ice;
  bool is_runtime_value = left.is_runtime_value || right.is_runtime_value;
  bool folded = false;
  if (may_fold(op)) {
    fold_pointer_operand_to_address(left);
    fold_pointer_operand_to_address(right);
    if (left.kind == ok_constant && right.kind == ok_constant) {
      il_constant constant{};
      folding f = folding_in_expr(at);
      binary_operation(op, &left.constant, &right.constant, type, &constant, f);
      folded = take_folded(constant, f, result);
    }
  }
  if (!folded && !constant_was_required(result, at)) {
    make_binary_operation_operand(op, left, right, type, result);
    warn_of_index(result.expr, at);
  }
  result.is_not_ice |= is_not_ice;
  result.is_runtime_value |= is_runtime_value;
}

// "1 ? a : b" is `a`, unless that would make a constant of what the program computes.
static bool select_arm(const operand& condition, const operand& second, const operand& third, const operand*& arm) {
  if (condition.kind != ok_constant || !constant_truth_value_is_known(&condition.constant)) return false;
  arm = is_zero_or_null_constant(&condition.constant) ? &third : &second;
  if (arm->kind == ok_error || !f_identical_types(second.type, third.type)) return false;
  if (in_constant_context() || (second.kind == ok_constant && third.kind == ok_constant)) return true;
  if (is_gnu_mode() && arm->kind == ok_expression && walk_expr_for_side_effects(arm->expr)) return false;
  return !(second.is_runtime_value || third.is_runtime_value) ||
         !(is_class_type(arm->type) || opt.strict_mode || !exprs.expr_stack_top->fold_to_constant);
}

void make_conditional_operand(operand& condition, operand& second, operand& third, il_type* type,
                              const source_position& at, operand& result, bool is_object) {
  if (condition.kind != ok_error && is_vector_type(condition.type))
    return opencl_vector_select(condition, second, third, result);
  bool is_not_ice = condition.is_not_ice || second.is_not_ice || third.is_not_ice;
  bool is_runtime_value = condition.is_runtime_value || second.is_runtime_value || third.is_runtime_value;
  const bool asks_for_object = is_object && exprs.expr_stack_top->in_typeof_operand;  // decltype(1 ? x : x) is int &
  const operand* arm;
  if (!is_error_type(type) && !asks_for_object && select_arm(condition, second, third, arm)) {
    operand selected = *arm;
    result = selected;
    result.references = nullptr;
  } else if (is_error_type(type) || condition.kind == ok_error || second.kind == ok_error || third.kind == ok_error) {
    return set_error(result);
  } else if (constant_is_required()) {
    error_in_expr_at(msg_constant_value_unknown, condition.start_position);
    return set_error(result);
  } else {
    il_expr_node *test = make_node_from_operand(condition), *yes = make_node_from_operand(second),
                 *no = make_node_from_operand(third);
    test->next = yes;
    yes->next = no;
    no->next = nullptr;
    if (is_object) make_lvalue_operand_from_expr(make_lvalue_operation(eok_question, type, test), result);
    else make_operand_from_expr(make_operation(eok_question, type, test), result);
    result.expr->operator_position = at;
  }
  result.is_not_ice |= is_not_ice;
  result.is_runtime_value |= is_runtime_value;
}

void designate_changed_object(operand& op, il_type* object) {
  if (!is_cplusplus() || op.kind != ok_expression) return;
  op.expr->type = object;
  op.expr->is_lvalue = true;
  make_operand_from_expr_with_lvalueness(op.expr, op);
}

// --- Calls ---

void make_call_operand(il_expr_node* function, il_type* routine_type, operand& result, il_expr_node* object,
                       bool is_virtual) {
  const bool through_pointer = object && is_pointer_type(object->type),
             is_by_pointer = is_ptr_to_member_type(function->type);
  expr_operator_kind op = !object         ? eok_call
                          : is_by_pointer ? through_pointer ? eok_points_to_pm_call : eok_dot_pm_call
                          : through_pointer ? eok_points_to_member_call : eok_dot_member_call;
  if (object) {
    object->next = function->next;
    function->next = object;
  }
  il_routine* routine = routine_of_call_operand(function);
  if (opt.opencl_level && !routine && !opt.relax) error_in_expr_at(msg_opencl_sema_funcptr, result.start_position);
  il_type* return_type = skip_typerefs(routine_type)->return_type;
  il_expr_node* node = make_operation(op, routine_return_type_as_rvalue(routine_type), function);
  node->is_virtual_call = is_virtual;
  make_operand_from_expr(node, result);
  if (is_reference_type(return_type)) {
    dereference_reference_operand(result, false);
  } else if (constructed_class(return_type)) {           // the function makes the temporary
    il_dynamic_init* init = alloc_dynamic_init(dik_call_returning_class_via_cctor);
    init->expr = result.expr;
    make_temporary_operand(return_type, init, false, result);
  }
  const bool is_object = is_cplusplus() && opt.microsoft_bugs && opt.microsoft_version < 1100;       // f().i = 1
  if (is_object && result.state == os_rvalue && is_class_type(return_type)) materialize_class_rvalue(result);
  mark_runtime_value(result);
}

// --- Using a value twice ---

// The value goes into a temporary: the first use makes it, the second reads it.
il_expr_node* save_value(il_expr_node* node) {
  bool is_lvalue = node->is_lvalue;
  il_expr_node* value = alloc_expr_node(node->kind);
  *value = *node;
  value->next = nullptr;
  if (is_lvalue) value = make_address_of_operation(value);
  il_dynamic_init* init = alloc_dynamic_init(dik_expression);
  init->expr = value;
  auto use = [&](expr_node_kind kind) {
    il_expr_node* temporary = alloc_expr_node(kind);
    temporary->type = value->type;
    temporary->dynamic_init = init;
    return is_lvalue ? make_indirection_operation(temporary) : temporary;
  };
  overwrite_expr_node(node, use(enk_temp_init));
  return use(enk_reuse_value);
}

namespace {

// &x or x, once more: nothing happens when it is evaluated again.
bool can_be_repeated(const il_expr_node* node) {
  return expr_is_side_effect_free(node, node->is_lvalue, !node->is_lvalue);
}

il_expr_node* copy_plain_tree(const il_expr_node* node) {
  il_copy_control control;
  return copy_il_subtree_with_remap(node, control);
}

il_expr_node* copy_expr_for_reuse(il_expr_node* node);

// Components of vectors and bit fields have no address: what they are part of is saved.
il_expr_node* copy_structure(il_expr_node* node) {
  il_expr_node* copy = alloc_expr_node(enk_operation);
  *copy = *node;
  copy->next = nullptr;
  il_expr_node** link = &copy->operands;
  for (il_expr_node* operand = node->operands; operand; operand = operand->next) {
    *link = operand->kind == enk_field ? copy_plain_tree(operand) : copy_expr_for_reuse(operand);
    link = &(*link)->next;
  }
  return copy;
}

il_expr_node* copy_expr_for_reuse(il_expr_node* node) {
  if (can_be_repeated(node)) return copy_plain_tree(node);
  return node->is_lvalue && has_no_address(node) ? copy_structure(node) : save_value(node);
}

} // namespace

void copy_operand_for_reuse(operand& op, operand& copy) {
  copy = op;
  copy.references = nullptr;
  if (op.kind == ok_expression) copy.expr = copy_expr_for_reuse(op.expr);
}

} // namespace fe
