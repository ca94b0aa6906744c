// Operators whose scanners are still to be written. Each reports itself; whoever writes one takes its line out.
#include "frontend/expressions/expression.h"
#include "frontend/operands/build.h"
#include "frontend/operands/check.h"
#include "frontend/operands/conversion.h"
#include "frontend/types/type_test.h"

namespace fe {

#define FE_NOT_BUILT(scanner, what)       \
  void scanner(operand& op, uint32_t) {   \
    not_supported(what);                  \
    get_token();                          \
    init_error_operand(op);               \
  }
FE_NOT_BUILT(scan_prefix_incr_decr, "++")
FE_NOT_BUILT(scan_postfix_incr_decr, "++")
FE_NOT_BUILT(scan_ampersand_operator, "&")
FE_NOT_BUILT(scan_indirection_operator, "*")
FE_NOT_BUILT(scan_address_of_label_operator, "&&")
FE_NOT_BUILT(scan_sizeof_operator, "sizeof")
FE_NOT_BUILT(scan_alignof_operator, "__ALIGNOF__")
FE_NOT_BUILT(scan_vecstep_operator, "vec_step")
FE_NOT_BUILT(scan_type_generic_operator, "__generic")
FE_NOT_BUILT(scan_intaddr_operator, "__INTADDR__")
FE_NOT_BUILT(scan_offsetof_operator, "__builtin_offsetof")
FE_NOT_BUILT(scan_builtin_types_compatible, "__builtin_types_compatible_p")
FE_NOT_BUILT(scan_real_imag_operator, "__real")
FE_NOT_BUILT(scan_function_name_identifier, "__func__")
FE_NOT_BUILT(scan_field_selection_operator, "selection of a field")
FE_NOT_BUILT(scan_conditional_operator, "?:")
FE_NOT_BUILT(scan_va_start_operator, "va_start")
FE_NOT_BUILT(scan_va_arg_operator, "va_arg")
FE_NOT_BUILT(scan_va_end_operator, "va_end")
FE_NOT_BUILT(scan_va_copy_operator, "va_copy")
#undef FE_NOT_BUILT

// The least that statements need of brackets.
void scan_cast_or_expr(operand& op, uint32_t) {
  source_position start = lex.curr_token_position;
  get_token();
  ++stop_count(tok_rparen);
  scan_expr(op);
  --stop_count(tok_rparen);
  source_position end = lex.curr_token_end_position;
  required_token(tok_rparen, msg_exp_rparen);
  set_operand_positions(op, start, end);
}

void scan_subscript_operator(operand& op, uint32_t) {
  source_position start = op.start_position, at = lex.curr_token_position;
  get_token();
  ++stop_count(tok_rbracket);
  operand index;
  scan_expr(index);
  --stop_count(tok_rbracket);
  source_position end = lex.curr_token_end_position;
  required_token(tok_rbracket, msg_exp_rbracket);
  convert_operand_value(op);
  convert_operand_value(index);
  if (is_pointer_type(index.type)) std::swap(op, index);
  if (require_complete_object_pointer_operand(op, msg_expr_not_pointer_to_object) && require_integral_operand(index)) {
    il_type* type = skip_typerefs(op.type)->pointed_type;
    make_binary_operation_operand(eok_subscript, op, index, type, op);
    op.expr->is_lvalue = true;
    set_operand_lvalue_state(op);
  } else {
    convert_operand_to_error(op);
  }
  set_operand_positions(op, start, end, &at);
}

} // namespace fe
