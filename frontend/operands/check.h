// What operators ask of their operands. A failed check reports once, at the operand, and leaves an error
// operand; error operands fail silently.
#pragma once
#include "frontend/operands/operand.h"
#include "frontend/lexer/token.h"

namespace fe {

// --- Kinds of types ---

bool require_arithmetic_operand(operand& op);
bool require_integral_operand(operand& op);
bool require_arithmetic_or_pointer_operand(operand& op);
bool require_integral_element_operand(operand& op);      // vectors of integers too
bool require_pointer_operand(operand& op, message_id m);
bool require_operand_of_template_argument(operand& op);  // before C++11 what is computed there has no pointers
bool require_complete_object_pointer_operand(operand& op, message_id m);
void take_object_of_value(operand& op);                // (a, b) and (c ? a : b) are objects in old GNU C
bool require_modifiable_lvalue(operand& op);
bool check_byte_addressable_store(const operand& op);    // OpenCL: may so small an object be written?
message_id arithmetic_type_message();                    // as the dialect calls it
message_id arithmetic_or_pointer_type_message();
message_id integral_type_message();

bool convert_condition_to_bool(operand& op);             // of if, while, "?:", "!", "&&" ...; false: an error

// --- Common types of two operands ---

il_type* determine_arithmetic_conversions(const operand& a, const operand& b);
void take_long_for_int(operand& a, operand& b);          // as Microsoft's old compilers did, before they are converted
float_kind merge_floating_kinds(float_kind a, float_kind b);
// False: no imaginary number takes part, or both have to be complex. Else they are converted.
bool determine_imaginary_arithmetic(token_kind op, operand& a, operand& b, const source_position& at, il_type*& type,
                                    expr_operator_kind& kind);
il_type* pointer_common_type(operand& a, operand& b, const source_position& at); // the error type after a message
il_type* ptr_to_member_common_type(const operand& a, const operand& b, const source_position& at);  // likewise
il_type* logical_result_type();

// Vectors. A scalar beside a vector is widened to it.
bool determine_vector_arithmetic(token_kind op, operand& a, operand& b, const source_position& at, il_type*& type,
                                 expr_operator_kind& kind); // false: no vector among them
bool determine_vector_relational_result(operand& a, operand& b, il_type*& type); // false: they don't match
il_type* vector_relational_result_type(const il_type* vector); // int4 for a float4
bool convert_scalar_operand_to_vector(operand& op, il_type* vector);

expr_operator_kind expr_operator_kind_for_token(token_kind op, const il_type* type);

// --- Questions ---

// What a condition will be, as far as it's known before it is read.
enum class truth : uint8_t { unknown, no, yes };
truth known_truth(const operand& condition);
bool operand_designates_bit_field(const operand& op);
bool operand_designates_vector_component(const operand& op);
bool operand_is_null_pointer(const operand& op);         // nullptr, 0, (void *)0
bool operand_is_null_constant(const operand& op);
bool operand_is_zero_constant(const operand& op);
bool is_bit_field_selection(const il_expr_node* node);
bool is_vector_part(const il_expr_node* node);            // v.xz, v[i]
// Neither bits nor parts of vectors have one.
inline bool has_no_address(const il_expr_node* node) { return is_bit_field_selection(node) || is_vector_part(node); }
const il_expr_node* selected_bit_field(const il_expr_node* node);        // the selection behind it; null: it is none
message_id returned_pointer_message(const il_expr_node* pointer); // it points to what ends with the function; 0: it doesn't
il_routine* routine_of_operand(const operand& op);
const il_constant* variable_constant_value(const il_variable* variable); // of a const one; null: not known

// Does the node certainly address outside its array? `at_bound`: one past the end, which may not be read.
bool index_within_array_bound(const il_expr_node* node, bool& at_bound, message_id& m);
void check_operand_index_bound(const operand& op);       // where the value is read or changed

} // namespace fe
