// The expression parser. scan_expr reads one operand, then operator after operator that binds tightly enough:
//
//     a + b * c        scan_expr(none)    a
//                        + scan_binary_operator -> scan_expr(additive)  b
//                                                   * scan_binary_operator -> scan_expr(multiplicative) c
//
// expressions/operators.def lists the tokens with their scanners. All scanners have one form: the current
// token is theirs, `op` is the operand on its left (behind a prefix or a primary: nothing) and becomes the
// result. What comes behind their last token is the current token when they return. They leave operands as they
// are written; build_operator.h makes operations of them.
//
// Whoever isn't a scanner calls the entry points of expressions/full_expression.h.
#pragma once
#include "frontend/lexer/token.h"
#include "frontend/operands/expr_stack.h"

namespace fe {

enum precedence : uint8_t {            // how tightly operators bind
  prec_none, prec_comma, prec_assignment, prec_conditional, prec_logical_or, prec_logical_and, prec_or, prec_xor,
  prec_and, prec_minmax, prec_equality, prec_relational, prec_shift, prec_additive, prec_multiplicative,
  prec_ptr_to_member,
  prec_unary = 17,                     // reads the operand of a prefix operator
  prec_postfix
};

enum scan_flags : uint32_t {
  sf_float_constant_may_stand = 0x2,  // the immediate operand of a cast in an integral constant expression
  sf_last_operand_optional = 0x4,     // of va_start
  sf_keep_property = 0x20,            // ++p->width writes it
  sf_in_parentheses = 0x80,           // as (p->width) = 1 does
  sf_keep_extension = 0x40,           // a leading "__extension__" is for the caller
};

// Reads on as long as operators bind more tightly than `level`, or as tightly and group to the right.
void scan_expr(operand& result, precedence level = prec_none, uint32_t flags = 0);
// assignment-expression: expression
inline void scan_assignment_expr(operand& result) { scan_expr(result, prec_assignment); } // stops at a comma

using expr_scanner = void(operand& op, uint32_t flags);
#define FE_PREFIX(token, scanner, rule) expr_scanner scanner;
#define FE_CPLUSPLUS(token, scanner) expr_scanner scanner;
#define FE_INFIX(token, level, grouping, scanner, rule) expr_scanner scanner;
#include "frontend/expressions/operators.def"
#undef FE_PREFIX
#undef FE_CPLUSPLUS
#undef FE_INFIX

expr_scanner scan_nullptr;
expr_scanner scan_type_trait;          // __is_pod(T) and its like

bool begins_operand(token_kind token);                  // or is one
precedence infix_precedence(token_kind token);           // prec_none: no infix or postfix operator

// The arguments of a call, from its "(" to its ")"; the end of that comes back.
source_position scan_call_arguments(arg_operand_list& arguments);
void scan_dropped_arguments();         // "(1, 2)" behind what an error hides

// To the types of the parameters; what is missing at the end gets its default.
void convert_arguments(arg_operand_list& arguments, const il_type* routine_type, const il_routine* routine,
                       const source_position& end);

// Calls a member function of the object, or of a base of it: its result takes the object's place.
void call_member_function(operand& object, symbol* function, arg_operand_list& arguments, const source_position& end);

// Calls the built-in function select, which the source doesn't name; `result` says where, and becomes the call.
void make_select_call(arg_operand_list& arguments, operand& result);

// c ? a : b with a vector c: each element is chosen by its own condition.
// That is the built-in function select(b, a, c).
void opencl_vector_select(operand& condition, operand& second, operand& third, operand& result);

// Checks of an expression that is complete.
bool check_expression_has_effect(const operand& op);     // its value isn't used; false: reported to do nothing
void check_opencl_full_expression(const il_expr_node* expr); // images go only to functions; half isn't a value

} // namespace fe
