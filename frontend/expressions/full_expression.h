// Whole expressions, as statements and declarations ask for them. The current token is the expression's
// first, then the first behind it. After an error the result is an error node or an error constant.
#pragma once
#include "frontend/expressions/expression.h"
#include "frontend/operands/conversion_test.h"

namespace fe {

// Constants. `constant` gets the value and its type.
void scan_integral_constant_expression(il_constant& constant, bool is_case_label = false);
// static const int n = 3; `deduced`: "type" has an "auto", which becomes the value's type.
void scan_member_constant_expression(il_type*& type, il_constant& constant, il_type** deduced = nullptr);

void trace_constant(const il_constant& constant);        // what such an expression is, at level 3

// The bound of an array that need not be constant. Null: it is, and stands in `constant`.
il_expr_node* scan_nonconstant_dimension_expression(il_constant& constant);

// Of an array that "new" makes: how many elements it is to have.
void scan_new_bound(operand& count);

// Statements.
il_expr_node* scan_void_expression(bool in_statement_expression = false); // there its value may be the result
il_expr_node* scan_boolean_controlling_expression();     // of if, while, do, for
il_expr_node* scan_integer_expression();                 // of switch; promoted
// What a function returns: a value, or an object of a class with constructors. A closure's first one gives the type.
struct returned_value { il_expr_node* expr; il_dynamic_init* object; };
returned_value scan_return_expression(il_type*& return_type);
// "return s;" or "throw s;": nobody sees the local s again, so it may give up what it has.
void let_go_of_local(operand& op, il_type* type);
// Of assembly. What it writes, or reads where it lies, stays an object.
il_expr_node* scan_asm_operand_expression(bool is_written, bool is_read, bool is_in_memory);
il_expr_node* scan_typed_expression(il_type* type, precedence level = prec_none,
                                    message_id failure = msg_bad_initializer_type,
                                    conversion_occasion occasion = co_initialization);  // converted as if assigned
il_expr_node* scan_lasting_expression(il_type* type);    // the same up to a comma, and it stays: a default argument

const char* scan_guid_of_class();       // __uuidof(T); null: reported

} // namespace fe
