// Binary operators. Each scanner reads its right operand, asks for the common type and builds the operation;
// a vector beside a scalar widens it.
#include "frontend/diagnostics/diag_state.h"
#include "frontend/expressions/expression.h"
#include "frontend/folding/fold.h"
#include "frontend/il/constant.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/operands/build.h"
#include "frontend/operands/check.h"
#include "frontend/operands/conversion.h"
#include "frontend/operands/conversion_test.h"
#include "frontend/types/int_value.h"
#include "frontend/types/promotion.h"
#include "frontend/types/target.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// An operator between two operands while it is being read: `left` is the scanner's own operand.
struct binary_scan {
  operand& left;
  operand right;
  token_kind op = lex.curr_token;
  source_position at = lex.curr_token_position;
  source_position start;

  explicit binary_scan(operand& operand) : left(operand), start(operand.start_position) {}

  void read_right() {
    get_token();
    scan_expr(right, infix_precedence(op));
  }
  void read_values() {
    convert_operand_value(left);
    read_right();
    convert_operand_value(right);
  }
  bool has_error() const {
    return left.kind == ok_error || right.kind == ok_error || is_error_type(left.type) || is_error_type(right.type);
  }
  void fail() {
    convert_operand_to_error(left);
    finish();
  }
  void finish() { set_operand_positions(left, start, right.end_position, &at); }

  void build(expr_operator_kind kind, il_type* type) {
    make_folded_binary_operand(kind, left, right, type, at, left);
    finish();
  }
  void build_arithmetic() {
    il_type* type;
    expr_operator_kind kind;
    if (opt.c99_mode && determine_imaginary_arithmetic(op, left, right, at, type, kind)) return build(kind, type);
    type = determine_arithmetic_conversions(left, right);
    convert_operands_to_common_type(left, right, type);
    build(expr_operator_kind_for_token(op, type), type);
  }
  // True: a vector took part, and the operation is built.
  bool build_vector_operation() {
    il_type* type;
    expr_operator_kind kind;
    if (!determine_vector_arithmetic(op, left, right, at, type, kind)) return false;
    build(kind, type);
    return true;
  }
  void fail_with_both_types() {
    error_in_expr_at(msg_operand_types_incompatible, at, left.type, right.type);
    fail();
  }
};

bool is_arithmetic(const operand& op) { return is_arithmetic_non_scoped_enum_type(op.type); }
bool is_pointer(const operand& op) { return is_pointer_type(op.type); }

} // namespace

// --- * / % ---

void warn_of_zero_divisor(token_kind op, const operand& left, const operand& right) {
  if (!value_is_used() || left.kind == ok_constant || !operand_is_zero_constant(right)) return;
  if (!is_integral_type(right.type)) return;
  bool is_modulo = op == tok_percent || op == tok_percent_assign;
  warning_in_expr_at(is_modulo ? msg_modulo_by_zero : msg_division_by_zero, right.start_position);
}

void scan_mult_operator(operand& op, uint32_t) {
  binary_scan scan(op);
  scan.read_values();
  if (scan.has_error()) return scan.fail();
  if (scan.build_vector_operation()) return;
  auto check = scan.op == tok_percent ? require_integral_operand : require_arithmetic_operand;
  if (!check(scan.left) || !check(scan.right)) return scan.fail();
  if (scan.op != tok_star) warn_of_zero_divisor(scan.op, scan.left, scan.right);
  scan.build_arithmetic();
}

// --- + - ---

static void scan_pointer_difference(binary_scan& scan) {
  il_type *a = skip_typerefs(scan.left.type)->pointed_type, *b = skip_typerefs(scan.right.type)->pointed_type;
  if (!address_space_converts(a, b) || !f_types_are_compatible(a, b, cf_accept_error | cf_ignore_qualifiers)) {
    if (is_error_type(pointer_common_type(scan.left, scan.right, scan.at))) return scan.fail();
    int sev = opt.strict_mode ? diag.strict_mode_severity : int(sev_warning);
    diag_in_expr_at(sev, msg_nonstd_pointer_subtraction, scan.at, scan.left.type, scan.right.type);
  }
  if (!require_complete_object_pointer_operand(scan.left, arithmetic_or_pointer_type_message())) return scan.fail();
  scan.build(eok_pdiff, integer_type(target.ptrdiff_t_int_kind));
}

void scan_add_operator(operand& op, uint32_t) {
  binary_scan scan(op);
  scan.read_values();
  operand &left = scan.left, &right = scan.right;
  if (scan.has_error()) return scan.fail();
  if (scan.build_vector_operation()) return;
  if (is_arithmetic(left) && is_arithmetic(right)) return scan.build_arithmetic();
  if (is_pointer(left) && is_pointer(right) && scan.op == tok_minus) return scan_pointer_difference(scan);

  bool is_reversed = scan.op == tok_plus && is_integral_type(left.type) && is_pointer(right);
  operand &pointer = is_reversed ? right : left, &distance = is_reversed ? left : right;
  if (!is_pointer(pointer)) {
    // Which of the two is wrong?
    if (is_arithmetic(left)) require_arithmetic_operand(right);
    else require_arithmetic_or_pointer_operand(left);
    return scan.fail();
  }
  if (!require_complete_object_pointer_operand(pointer, arithmetic_or_pointer_type_message()) ||
      !require_integral_operand(distance))
    return scan.fail();
  il_type* type = pointer.type;
  operand result;
  make_folded_binary_operand(expr_operator_kind_for_token(scan.op, type), pointer, distance, type, scan.at, result);
  left = result;
  if (is_reversed && left.kind == ok_expression && left.expr->kind == enk_operation) left.expr->operands_reversed = true;
  scan.finish();
}

// --- << >> ---

static void warn_of_shift_count(const operand& count, il_type* shifted) {
  if (!value_is_used() || count.kind != ok_constant || count.constant.kind != ck_integer) return;
  if (is_vector_type(shifted)) shifted = skip_typerefs(shifted)->element_type;
  // A uchar is shifted as an int; the elements of a vector aren't promoted.
  else shifted = type_after_integral_promotion(shifted);
  if (message_id m = check_shift_count(&count.constant, shifted)) warning_in_expr_at(m, count.start_position);
}

void scan_shift_operator(operand& op, uint32_t) {
  binary_scan scan(op);
  scan.read_values();
  operand &left = scan.left, &right = scan.right;
  if (scan.has_error()) return scan.fail();
  if (!require_integral_element_operand(left)) return scan.fail();
  if (is_vector_type(left.type) ? !require_integral_element_operand(right) : !require_integral_operand(right))
    return scan.fail();
  if (left.kind != ok_constant) warn_of_shift_count(right, left.type);
  if (scan.build_vector_operation()) return;
  if (opt.source_dialect == dialect_old_c) {               // the count decides, too: 1 << 2L is a long
    il_type* type = determine_arithmetic_conversions(left, right);
    convert_operand_to_type(left, type);
    convert_operand_to_type(right, integer_type(ik_int));
    return scan.build(expr_operator_kind_for_token(scan.op, type), type);
  }
  promote_operand(left);
  promote_operand(right);
  scan.build(expr_operator_kind_for_token(scan.op, left.type), left.type);
}

// --- & ^ | ---

void scan_bit_operator(operand& op, uint32_t) {
  binary_scan scan(op);
  scan.read_values();
  if (scan.has_error()) return scan.fail();
  if (scan.build_vector_operation()) return;
  if (!require_integral_operand(scan.left) || !require_integral_operand(scan.right)) return scan.fail();
  scan.build_arithmetic();
}

// --- < > <= >= == != ---

// An unsigned value is never below 0, whatever it is compared with.
static void warn_of_pointless_comparison(const binary_scan& scan) {
  bool constant_is_right = scan.right.kind == ok_constant;
  if (!value_is_used() || constant_is_right == (scan.left.kind == ok_constant)) return;
  const operand &constant = constant_is_right ? scan.right : scan.left, &other = constant_is_right ? scan.left : scan.right;
  if (constant.constant.kind != ck_integer || !is_integral_type(other.type) || is_signed_integral_type(other.type) ||
      is_bool_type(other.type))
    return;
  if (compare_integer_constant_to_int64(&constant.constant, 0) < 0) {
    warning_in_expr_at(msg_unsigned_compared_with_negative, scan.at);
  } else if (constant.constant.integer_value == 0) {
    bool is_pointless = constant_is_right ? scan.op == tok_ge || scan.op == tok_lt : scan.op == tok_le || scan.op == tok_gt;
    if (is_pointless) warning_in_expr_at(msg_unsigned_compared_with_zero, scan.at);
  }
}

static bool refuse_complex(binary_scan& scan) {
  for (operand* side : {&scan.left, &scan.right}) {
    if (!is_complex_or_imaginary_type(side->type)) continue;
    error_on_operand(msg_complex_not_allowed, *side);
    return true;
  }
  return false;
}

static void scan_comparison(operand& op) {
  binary_scan scan(op);
  scan.read_values();
  operand &left = scan.left, &right = scan.right;
  if (scan.has_error()) return scan.fail();
  il_type* common;
  il_type* type = logical_result_type();
  bool is_order = scan.op != tok_eq && scan.op != tok_ne;
  if (is_vector_type(left.type) || is_vector_type(right.type)) {
    il_type *a = left.type, *b = right.type;
    if (!determine_vector_relational_result(left, right, type)) {
      error_in_expr_at(msg_operand_types_incompatible, scan.at, a, b);
      return scan.fail();
    }
    common = left.type;
  } else if (is_pointer(left) || is_pointer(right)) {
    common = pointer_common_type(left, right, scan.at);
    if (is_error_type(common)) return scan.fail();
  } else if (!require_arithmetic_or_pointer_operand(left) || !require_arithmetic_or_pointer_operand(right)) {
    return scan.fail();
  } else {
    if (is_order && refuse_complex(scan)) return scan.fail();
    common = determine_arithmetic_conversions(left, right);
    warn_of_pointless_comparison(scan);
    auto may_be_negative = [](const operand& side) { return side.kind != ok_constant && is_signed_integral_type(side.type); };
    if (is_order && is_integral_type(common) && !is_signed_integral_type(common) &&
        (may_be_negative(left) || may_be_negative(right)))
      diag_in_expr_at(sev_remark, msg_signed_compared_with_unsigned, scan.at);
  }
  convert_operands_to_common_type(left, right, common);
  scan.build(expr_operator_kind_for_token(scan.op, common), type);
}

void scan_rel_operator(operand& op, uint32_t) { scan_comparison(op); }
void scan_eq_operator(operand& op, uint32_t) { scan_comparison(op); }

// --- && || ---

void scan_logical_operator(operand& op, uint32_t) {
  binary_scan scan(op);
  operand &left = scan.left, &right = scan.right;
  bool is_and = scan.op == tok_and_and;
  convert_condition_to_bool(left);
  // When the left side decides, the right one is read without a word: 0 && 1 / 0.
  bool is_known = value_is_used() && left.kind == ok_constant && !is_vector_type(left.type) &&
                  constant_truth_value_is_known(&left.constant) && is_zero_or_null_constant(&left.constant) == is_and;
  expr_stack_entry& context = *exprs.expr_stack_top;
  bool value_used = context.value_used, conditionally = context.conditionally_evaluated;
  context.value_used &= !is_known;
  context.conditionally_evaluated = true;
  scan.read_right();
  convert_condition_to_bool(right);
  context.value_used = value_used;
  context.conditionally_evaluated = conditionally;
  if (scan.has_error()) return scan.fail();

  il_type* type = logical_result_type();
  if (is_vector_type(left.type) || is_vector_type(right.type)) {
    il_type *a = left.type, *b = right.type;
    if (!determine_vector_relational_result(left, right, type)) {
      error_in_expr_at(msg_operand_types_incompatible, scan.at, a, b);
      return scan.fail();
    }
  } else if (is_known && (in_constant_context() || right.kind == ok_constant || !right.is_runtime_value ||
                          (!opt.strict_mode && context.fold_to_constant))) {
    bool is_not_ice = left.is_not_ice || right.is_not_ice, is_runtime_value = right.is_runtime_value;
    il_constant result{};
    set_integer_constant(&result, !is_and, skip_typerefs(type)->integer_kind);
    make_operand_from_constant(&result, left);
    left.is_not_ice = is_not_ice;
    left.is_runtime_value = is_runtime_value;
    return scan.finish();
  }
  scan.build(is_and ? eok_land : eok_lor, type);
}

// --- <? >? ---

void scan_gnu_min_max_operator(operand& op, uint32_t) {
  binary_scan scan(op);
  scan.read_values();
  if (scan.has_error()) return scan.fail();
  if (is_pointer(scan.left) || is_pointer(scan.right)) {
    il_type* type = pointer_common_type(scan.left, scan.right, scan.at);
    if (is_error_type(type)) return scan.fail();
    convert_operands_to_common_type(scan.left, scan.right, type);
    return scan.build(expr_operator_kind_for_token(scan.op, type), type);
  }
  if (!require_arithmetic_operand(scan.left) || !require_arithmetic_operand(scan.right)) return scan.fail();
  if (refuse_complex(scan)) return scan.fail();
  warn_of_pointless_comparison(scan);
  scan.build_arithmetic();
}

// --- , ---

void scan_comma_operator(operand& op, uint32_t) {
  binary_scan scan(op);
  if (constant_is_required()) {
    error_in_expr_at(msg_bad_constant_operator, scan.at);
    scan.read_right();
    return scan.fail();
  }
  convert_operand_value(scan.left);
  bool left_has_effect = check_expression_has_effect(scan.left);
  finish_expression_references(nullptr);                 // x = 1, x: the right side sees the value
  scan.left.references = nullptr;
  scan.read_right();
  convert_operand_value(scan.right);
  if (scan.has_error()) return scan.fail();
  if (scan.left.kind == ok_constant && scan.right.kind == ok_constant) {
    scan.left = scan.right;
    scan.left.constant.not_ice = true;
  } else {
    make_binary_operation_operand(eok_comma, scan.left, scan.right, scan.right.type, scan.left);
    if (scan.left.kind == ok_expression && scan.left.expr->kind == enk_operation && scan.left.expr->op == eok_comma)
      scan.left.expr->left_has_no_effect = !left_has_effect;
    mark_runtime_value(scan.left);
  }
  scan.finish();
}

// --- = ---

static bool refuse_assignment_in_constant(binary_scan& scan) {
  if (!in_constant_context()) return false;
  error_in_expr_at(msg_bad_constant_operator, scan.at);
  scan.read_right();
  scan.fail();
  return true;
}

void scan_simple_assignment_operator(operand& op, uint32_t) {
  binary_scan scan(op);
  if (refuse_assignment_in_constant(scan)) return;
  scan.read_right();
  convert_operand_value(scan.left, vcf_keep_lvalue);
  if (!require_modifiable_lvalue(scan.left)) return scan.fail();
  mark_operand_modified(scan.left, false);
  il_type* type = rvalue_type_of(scan.left.type);
  if (!prep_initializer_operand(scan.right, type, msg_bad_assigned_type)) return scan.fail();
  make_binary_operation_operand(eok_assign, scan.left, scan.right, type, scan.left);
  mark_runtime_value(scan.left);
  scan.finish();
}

// --- *= /= %= += -= <<= >>= &= ^= |= ---

void scan_compound_assignment_operator(operand& op, uint32_t) {
  binary_scan scan(op);
  if (refuse_assignment_in_constant(scan)) return;
  scan.read_right();
  operand &left = scan.left, &right = scan.right;
  convert_operand_value(left, vcf_keep_lvalue);
  if (!require_modifiable_lvalue(left)) return scan.fail();
  mark_operand_modified(left, true);
  convert_operand_value(right);
  if (scan.has_error()) return scan.fail();

  il_type *type = rvalue_type_of(left.type), *common;
  expr_operator_kind kind;
  bool is_shift = scan.op == tok_shl_assign || scan.op == tok_shr_assign;
  if (is_shift && (!require_integral_element_operand(left) || !require_integral_element_operand(right))) return scan.fail();
  if (determine_vector_arithmetic(scan.op, left, right, scan.at, common, kind)) {
    if (kind == eok_error) return scan.fail();
  } else {
    bool is_sum = scan.op == tok_plus_assign || scan.op == tok_minus_assign;
    bool is_product = scan.op == tok_star_assign || scan.op == tok_slash_assign;
    kind = expr_operator_kind_for_token(scan.op, type);
    if (is_sum && is_pointer(left)) {
      if (!require_complete_object_pointer_operand(left, arithmetic_or_pointer_type_message()) ||
          !require_integral_operand(right))
        return scan.fail();
    } else {
      auto check = is_sum || is_product ? require_arithmetic_operand : require_integral_operand;
      if (!check(left) || !check(right)) return scan.fail();
      if (scan.op == tok_slash_assign || scan.op == tok_percent_assign) warn_of_zero_divisor(scan.op, left, right);
      if (is_shift) {
        warn_of_shift_count(right, type);
        promote_operand(right);
      } else if (!opt.c99_mode || !determine_imaginary_arithmetic(scan.op, left, right, scan.at, common, kind)) {
        convert_operand_to_type(right, determine_arithmetic_conversions(left, right));
      }
    }
  }
  make_binary_operation_operand(kind, left, right, type, left);
  mark_runtime_value(left);
  scan.finish();
}

} // namespace fe
