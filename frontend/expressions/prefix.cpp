// The rules of + - ~ ! in front of an operand.
#include "frontend/expressions/build_operator.h"
#include "frontend/operands/build.h"
#include "frontend/operands/check.h"
#include "frontend/operands/conversion.h"
#include "frontend/operands/expr_stack.h"
#include "frontend/types/type_test.h"

namespace fe {

static bool prepare(token_kind op, operand& operand, expr_operator_kind& kind, il_type*& type) {
  bool is_vector = is_vector_type(operand.type);
  switch (op) {
    case tok_not:
      kind = eok_not;
      if (!convert_condition_to_bool(operand)) return false;
      type = is_vector_type(operand.type) ? vector_relational_result_type(operand.type) : logical_result_type();
      return true;
    case tok_tilde:
      kind = eok_complement;
      if (is_complex_type(operand.type) && is_gnu_mode()) kind = eok_xconj;
      else if (is_vector && !is_integral_type(skip_typerefs(operand.type)->element_type))
        return error_on_operand(msg_vector_elements_not_integral, operand), false;
      else if (!is_vector && !require_integral_operand(operand)) return false;
      break;
    default:
      if (op == tok_plus && is_cplusplus() && is_pointer_type(operand.type)) {       // +array
        kind = eok_unary_plus;
        type = operand.type;
        return true;
      }
      kind = op == tok_plus ? eok_unary_plus : eok_negate;
      if (!is_vector && !require_arithmetic_operand(operand)) return false;
  }
  promote_operand(operand);
  type = operand.type;
  return true;
}

void build_arith_prefix(const operator_use& use) {
  operand& op = use.left;
  convert_operand_value(op);
  expr_operator_kind kind;
  il_type* type;
  if (op.kind != ok_error && require_operand_of_template_argument(op) && prepare(use.op, op, kind, type))
    make_folded_unary_operand(kind, op, type, use.at, op);
  else convert_operand_to_error(op);
}

} // namespace fe
