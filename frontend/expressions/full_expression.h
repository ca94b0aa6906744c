// Whole expressions, as statements and declarations ask for them. The current token is the expression's
// first, then the first behind it. After an error the result is an error node or an error constant.
#pragma once
#include "frontend/expressions/expression.h"

namespace fe {

// Constants. `constant` has the value and its type.
void scan_integral_constant_expression(il_constant& constant);
void scan_constant_expression(il_constant& constant);    // of any type, addresses too
bool scan_pp_expression(il_constant& constant);          // of #if

// The bound of an array: `constant` when it has one, else the node comes back.
il_expr_node* scan_nonconstant_dimension_expression(il_constant& constant);

// Statements.
il_expr_node* scan_void_expression(bool in_statement_expression = false);
il_expr_node* scan_boolean_controlling_expression();     // of if, while, do, for
il_expr_node* scan_integer_expression();                 // of switch
il_expr_node* scan_return_expression(il_type* return_type);
il_expr_node* scan_typed_expression(il_type* type);      // converted as if assigned

// Initialisers: an expression that becomes a value of `type`.
void scan_initializer_expression(il_type* type, bool constant_required, operand& result);

} // namespace fe
