// C99's imaginary numbers: a number and an imaginary one meet without a complex one in between, where that's possible.
//
//     i * i      -(a * b), a real number          eok_jmultiply
//     i * x      imaginary                        eok_multiply
//     x / i      -(a / b), imaginary              eok_jdivide
//     x + i      complex                          eok_fjadd: the operands are its parts
//
// Everything else has complex operands, after the usual arithmetic conversions.
#include "frontend/il/constant.h"
#include "frontend/il/make_type.h"
#include "frontend/operands/build.h"
#include "frontend/operands/check.h"
#include "frontend/operands/conversion.h"
#include "frontend/operands/expr_stack.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

bool is_real_float(const operand& op) { return skip_typerefs(op.type)->kind == tk_float; }

// An operand keeps its domain and gets the precision.
void convert_to_floating_kind(operand& op, float_kind kind) {
  if (is_floating_type(op.type) && skip_typerefs(op.type)->float_kind == kind) return;
  convert_operand_to_type(op, is_imaginary_type(op.type) ? imaginary_type(kind) : float_type(kind));
}

// "x *= x" of imaginary numbers leaves the imaginary part of a real one: 0.
void warn_and_use_zero(operand& right, const source_position& at) {
  warning_in_expr_at(msg_imaginary_product_is_zero, at);
  il_constant constant{};
  make_zero_constant_of_type(right.type, &constant);
  operand zero;
  make_operand_from_constant(&constant, zero);
  make_binary_operation_operand(eok_comma, right, zero, zero.type, right);
}

} // namespace

bool determine_imaginary_arithmetic(token_kind op, operand& a, operand& b, const source_position& at, il_type*& type,
                                    expr_operator_kind& kind) {
  bool a_is_imaginary = is_imaginary_type(a.type), b_is_imaginary = is_imaginary_type(b.type);
  if (!a_is_imaginary && !b_is_imaginary) return false;
  bool both = a_is_imaginary && b_is_imaginary, with_real_float = is_real_float(a) || is_real_float(b);
  if (!both && !with_real_float && !is_integral_type(a_is_imaginary ? b.type : a.type)) return false;
  float_kind rank = both || with_real_float ? merge_floating_kinds(skip_typerefs(a.type)->float_kind, skip_typerefs(b.type)->float_kind)
                                            : skip_typerefs(a_is_imaginary ? a.type : b.type)->float_kind;
  bool is_assignment = false;
  kind = expr_operator_kind_for_token(op, a.type);
  switch (op) {
    case tok_star_assign: case tok_slash_assign: is_assignment = true; [[fallthrough]];
    case tok_star: case tok_slash:
      type = both ? float_type(rank) : imaginary_type(rank);
      if (op == tok_star && both) kind = eok_jmultiply;
      if (op == tok_slash && !a_is_imaginary) kind = eok_jdivide;
      break;
    case tok_plus_assign: case tok_minus_assign: is_assignment = true; [[fallthrough]];
    case tok_plus: case tok_minus:
      if (both) {
        type = imaginary_type(rank);
      } else if (is_assignment || !with_real_float) {
        return false;
      } else {
        type = complex_type(rank);
        kind = op == tok_plus ? (b_is_imaginary ? eok_fjadd : eok_jfadd) : b_is_imaginary ? eok_fjsubtract : eok_jfsubtract;
      }
      break;
    default: return false;
  }
  if (!is_assignment) convert_to_floating_kind(a, rank);
  convert_to_floating_kind(b, rank);
  if (op == tok_star_assign && both) warn_and_use_zero(b, at);
  return true;
}

} // namespace fe
