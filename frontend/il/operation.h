// Building expression trees. Operands are linked by `next`; a constructor takes over those it is given.
// What the front end inserts by itself (casts, address-of, indirection) is marked implicit, and undoes
// itself: the address of an implicit indirection is the pointer again.
#pragma once
#include "frontend/il/expr.h"
#include "frontend/il/type.h"

namespace fe {

il_expr_node* make_operation(expr_operator_kind op, il_type* type, il_expr_node* operands);
il_expr_node* make_lvalue_operation(expr_operator_kind op, il_type* type, il_expr_node* operands);
il_expr_node* make_comma_operation(il_expr_node* left, il_expr_node* right);
void init_operation_node(il_expr_node* node, expr_operator_kind op, il_type* type, bool is_lvalue,
                         il_expr_node* operands);

// Implicit operations.
il_expr_node* make_cast_operation(il_expr_node* operand, il_type* type);
il_expr_node* make_cast_if_needed(il_expr_node* operand, il_type* type);
il_expr_node* make_address_of_operation(il_expr_node* operand);
il_expr_node* make_indirection_operation(il_expr_node* operand);
il_expr_node* make_ref_indirection_operation(il_expr_node* operand);
il_expr_node* make_reference_to_operation(il_expr_node* operand);
il_expr_node* make_base_class_cast(il_expr_node* object, const il_base_class* base); // of an object or a pointer to one
il_expr_node* make_field_selection(il_expr_node* object, il_field* field);   // of an object or a pointer to one
il_expr_node* make_field_selection_rvalue(il_expr_node* object, il_field* field);
void insert_field_selection_level(il_expr_node* selection, il_field* member); // between the object and its field
il_expr_node* make_field_selection_through_anonymous_unions(il_expr_node* object, il_field* field);
il_expr_node* make_vector_projection_operation(il_expr_node* vector, il_type* type, const char* selector);
il_expr_node* make_vector_subscript_operation(il_expr_node* vector, il_type* type, il_expr_node* index);

// Operands.
il_expr_node* make_constant_operand(const il_constant* constant);            // shares the constant
il_expr_node* make_unshared_constant_operand(il_constant* constant);
il_expr_node* make_integer_operand(int64_t value, integer_kind kind);
il_expr_node* make_variable_operand(il_variable* variable);
il_expr_node* make_variable_lvalue_operand(il_variable* variable);
il_expr_node* make_variable_address_operand(il_variable* variable);
il_expr_node* make_routine_address_operand(il_routine* routine);
il_expr_node* make_routine_operand_marked(il_routine* routine);              // its address counts as taken
il_expr_node* make_routine_lvalue_operand(il_routine* routine);
il_expr_node* make_error_operand();

// Statements made from expressions.
il_statement* make_expression_statement(il_expr_node* expr);
il_statement* make_bitwise_copy_statement(il_expr_node* destination, il_expr_node* source);
il_statement* make_assignment_statement(il_expr_node* destination, il_expr_node* source);

// Changing a tree.
void overwrite_expr_node(il_expr_node* target, const il_expr_node* source);  // keeps its place in lists
void mark_expr_value_discarded(il_expr_node* expr);
void mark_entities_address_taken_in_expr(il_expr_node* expr);
void mark_variable_address_taken(il_variable* variable);

// Questions.
uint8_t operation_result_kind(const il_expr_node* node); // a type_kind or kMixedOperationClass
type_kind operation_type_kind(expr_operator_kind op, const il_type* left, const il_type* right);
il_type* compound_assignment_operand_type(const il_expr_node* operation);
bool is_cast_operation(const il_expr_node* expr);
bool is_compound_assignment_operator(expr_operator_kind op);
il_type* lvalue_object_type(const il_expr_node* expr);   // of the object that it designates; null: none
il_routine* routine_of_call_operand(const il_expr_node* expr);               // null: not named
il_type* called_type(const il_expr_node* callee);        // of the function that a call's first operand leads to
bool walk_expr_for_side_effects(const il_expr_node* expr);
bool expr_is_side_effect_free(const il_expr_node* expr, bool address_mode, bool rvalue);
bool dynamic_init_has_side_effects(const il_dynamic_init* init);

} // namespace fe
