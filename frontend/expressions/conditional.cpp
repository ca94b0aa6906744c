// "?:". The operand that a constant condition leaves out is read without a word: 0 ? 1 / 0 : 2.
#include "frontend/base/settings.h"
#include "frontend/expressions/scan_helpers.h"
#include "frontend/folding/fold.h"
#include "frontend/il/constant.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/operands/build.h"
#include "frontend/operands/check.h"
#include "frontend/operands/conversion.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// arm: expression
// An arm that isn't needed is neither evaluated nor reported on.
void scan_arm(operand& arm, precedence level, bool is_needed) {
  conditional_evaluation evaluation(is_needed);
  scan_expr(arm, level);
}
void read_arm(operand& arm, bool is_needed) {
  conditional_evaluation evaluation(is_needed);
  convert_operand_value(arm);
  if (arm.kind != ok_error) require_operand_of_template_argument(arm);
}

bool same_enumeration(const operand& a, const operand& b) {
  return is_enum_type(a.type) && skip_typerefs(a.type) == skip_typerefs(b.type);
}

// A scalar beside a vector is widened. Null: they don't fit.
il_type* common_vector_type(operand& a, operand& b) {
  for (auto [vector, other] : {std::pair<operand*, operand*>{&a, &b}, {&b, &a}}) {
    if (!is_vector_type(vector->type)) continue;
    bool fits = is_vector_type(other->type) ? f_types_are_compatible(vector->type, other->type, cf_ignore_qualifiers)
                                            : convert_scalar_operand_to_vector(*other, vector->type);
    return fits ? vector->type : nullptr;
  }
  return nullptr;
}

// In C++ no void * leads to a function.
bool is_void_beside_function(const operand& a, const operand& b) {
  if (!is_cplusplus() || !is_pointer_type(a.type) || !is_pointer_type(b.type)) return false;
  il_type *pa = skip_typerefs(a.type)->pointed_type, *pb = skip_typerefs(b.type)->pointed_type;
  return (is_void_type(pa) && is_function_type(pb)) || (is_void_type(pb) && is_function_type(pa));
}

// Microsoft's C gave c ? f() : 1 a value, though f is void: 0 behind the call.
bool gives_value_to_void(operand& a, operand& b, const source_position& at) {
  constexpr uint32_t kLastWithValue = 1200;
  operand &none = is_void_type(a.type) ? a : b, &other = is_void_type(a.type) ? b : a;
  if (!opt.microsoft_mode || is_cplusplus() || opt.microsoft_version > kLastWithValue || in_constant_context() ||
      !(is_arithmetic_type(other.type) || is_pointer_type(other.type)))
    return false;
  warning_in_expr_at(msg_operand_types_incompatible, at, a.type, b.type);
  il_constant zero{};
  make_zero_constant_of_type(rvalue_type_of(other.type), &zero);
  operand value;
  make_operand_from_constant(&zero, value);
  replace_by_node(none, make_comma_operation(make_node_from_operand(none), make_node_from_operand(value)));
  return true;
}

// The type that both arms get; null after a message or, where none was given, for types that don't fit.
il_type* common_arm_type(operand& a, operand& b, const source_position& at, bool& reported) {
  bool a_is_void = is_void_type(a.type), b_is_void = is_void_type(b.type);
  if ((a_is_void || b_is_void) && !(a_is_void != b_is_void && gives_value_to_void(a, b, at))) {
    bool fits = (a_is_void && b_is_void) || opt.gnu_c_mode || opt.microsoft_mode;
    return fits ? void_type() : nullptr;
  }
  if (is_vector_type(a.type) || is_vector_type(b.type)) return common_vector_type(a, b);
  const bool to_member = is_ptr_to_member_type(a.type) || is_ptr_to_member_type(b.type);
  if (to_member || is_pointer_type(a.type) || is_pointer_type(b.type)) {
    if (is_void_beside_function(a, b)) return nullptr;
    il_type* type = to_member ? ptr_to_member_common_type(a, b, at) : pointer_common_type(a, b, at);
    reported = is_error_type(type);
    return reported ? nullptr : type;
  }
  if ((is_nullptr_type(a.type) && operand_is_null_pointer(b)) || (operand_is_null_pointer(a) && is_nullptr_type(b.type))) return standard_nullptr_type();
  if (is_arithmetic_type(a.type) && is_arithmetic_type(b.type)) {
    if (is_cplusplus() && f_identical_types(a.type, b.type)) return a.type;    // C promotes what is shorter than int
    if (is_scoped_enum_type(a.type) || is_scoped_enum_type(b.type)) return nullptr;
    take_long_for_int(a, b);
    il_type* type = determine_arithmetic_conversions(a, b);
    return same_enumeration(a, b) && skip_typerefs(a.type)->integer_kind == skip_typerefs(type)->integer_kind ? a.type
                                                                                                          : type;
  }
  return f_types_are_compatible(a.type, b.type, cf_ignore_qualifiers) ? a.type : nullptr;
}

} // namespace

void build_conditional_operator(const source_position& at, operand& op, operand* second, operand& third) {
  operand repeated;
  if (!second) {
    convert_operand_value(op, is_cplusplus() ? uint32_t(vcf_keep_lvalue) : 0);       // &(a ?: b)
    copy_operand_for_reuse(op, repeated);
    second = &repeated;
  }
  convert_condition_to_bool(op);
  bool is_vector = op.kind != ok_error && is_vector_type(op.type), is_object = false;
  il_type* type = is_cplusplus() && !is_vector ? prepare_cplusplus_arms(*second, third, at, is_object) : nullptr;
  const bool is_function = names_function(*second) && names_function(third) && f_identical_types(second->type, third.type);
  if (!type) {
    read_arm(*second, known_truth(op) != truth::no);
    read_arm(third, known_truth(op) != truth::yes);
  }
  if (!type && op.kind != ok_error && second->kind != ok_error && third.kind != ok_error) {
    bool reported = false;
    type = is_vector ? second->type : common_arm_type(*second, third, at, reported);
    if (type && !is_vector) convert_operands_to_common_type(*second, third, type);
    if (!type && !reported) error_in_expr_at(msg_operand_types_incompatible, at, second->type, third.type);
  }
  if (!type) return convert_operand_to_error(op);
  const bool is_xvalue = is_object && (second->is_xvalue || third.is_xvalue);          // "throw" may be the other one
  make_conditional_operand(op, *second, third, type, at, op, is_object);
  op.is_xvalue = is_xvalue;
  if (is_function) dereference_operand(op);
}

// conditional-operator: '?' arm? ':' arm
void scan_conditional_operator(operand& op, uint32_t) {
  source_position start = op.start_position, at = lex.curr_token_position;
  operand second, third;
  truth condition = known_truth(op);
  const bool is_unknown = op.kind == ok_error;             // either arm may be the one that isn't needed
  get_token();
  bool is_omitted = is_gnu_mode() && lex.curr_token == tok_colon;  // a ?: b
  if (!is_omitted) {
    ++stop_count(tok_colon);
    scan_arm(second, prec_none, condition != truth::no && !is_unknown);
    --stop_count(tok_colon);
  }
  if (!required_token(tok_colon, msg_exp_colon)) return convert_operand_to_error(op);
  // b ? x |= m : x &= ~m;
  scan_arm(third, is_cplusplus() && !in_cfront_mode() ? prec_assignment : prec_conditional,
           condition != truth::yes && !is_unknown);
  source_position end = third.end_position;
  build_conditional_operator(at, op, is_omitted ? nullptr : &second, third);
  set_operand_positions(op, start, end, &at);
}

} // namespace fe
