// From operands to operations: folded when all operands are constants, else a node.
#pragma once
#include "frontend/operands/operand.h"

namespace fe {

// Operands are converted already. `at` is the operator's place. `result` may be one of the operands.
void make_folded_unary_operand(expr_operator_kind op, operand& operand, il_type* type, const source_position& at,
                               fe::operand& result);
void make_folded_binary_operand(expr_operator_kind op, operand& left, operand& right, il_type* type,
                                const source_position& at, operand& result);
void make_conditional_operand(operand& condition, operand& second, operand& third, il_type* type,
                              const source_position& at, operand& result, bool is_object = false);

void fold_pointer_operand_to_address(operand& op);       // a pointer known now: &x, or a[2] of a static array

// Without folding.
void make_unary_operation_operand(expr_operator_kind op, operand& operand, il_type* type, fe::operand& result);
void make_binary_operation_operand(expr_operator_kind op, operand& left, operand& right, il_type* type,
                                   operand& result);

// A call. `function` is a pointer to a function; its arguments, already converted, are linked behind it.
// A member function also takes the object, or a pointer to it.
void make_call_operand(il_expr_node* function, il_type* routine_type, operand& result, il_expr_node* object = nullptr,
                       bool is_virtual = false);

// A second copy of an operand whose side effects happen once: a[i++] += 1. The first is changed too.
void copy_operand_for_reuse(operand& op, operand& copy);
il_expr_node* save_value(il_expr_node* node);            // likewise, whatever it is; the result reads it again

// f().x with a static x: f is called all the same.
void combine_object_with_static_member(il_expr_node* object, operand& member);

// In C++ the value of `a = b`, `a += b` and `++a` is the object a.
void designate_changed_object(operand& op, il_type* object);

} // namespace fe
