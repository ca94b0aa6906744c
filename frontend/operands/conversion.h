// Changing operands in place: reading their value, taking their address, converting them to a type. What is
// constant stays a constant, everything else gets the nodes that the translator needs.
#pragma once
#include "frontend/diagnostics/report.h"
#include "frontend/operands/operand.h"

namespace fe {

struct folding;
struct user_conversion_info;
enum conversion_occasion : uint8_t;

// --- Value conversions: lvalues are read, arrays and functions become pointers ---

enum value_conversion_flags : uint32_t {
  vcf_keep_function = 1, vcf_keep_array = 2, vcf_keep_lvalue = 4, vcf_keep_overload_set = 8
};
void convert_operand_value(operand& op, uint32_t keep = 0);
bool selects_static_function(operand& op);              // a.f, whose object doesn't matter
void take_named_null(operand& op, const il_type* type);  // beside a value of this type, k of "const int k = 0;" can be null
void discard_operand_value(operand& op);                 // "a;" and "a, b": nobody reads a
void convert_lvalue_to_rvalue(operand& op);
void convert_array_to_pointer(operand& op, bool in_any_dialect = false); // C89 leaves arrays that are no objects
void take_operand_address(operand& op, const source_position* at); // null: a function's, by itself
void dereference_operand(operand& op);                   // a pointer becomes the object behind it
void dereference_reference_operand(operand& op, bool is_named = true);
il_type* address_type_of(const operand& op);
bool operand_constant_value(const operand& op, il_constant& value); // what reading it gives, if that is known

// How constants are folded here: is a value required, are problems reported? (folding/fold.h)
folding folding_in_expr(const source_position& at);

// --- To a type ---

void convert_operand_to_type(operand& op, il_type* type, bool is_implicit = true, bool reinterprets = false);
void convert_operands_to_common_type(operand& a, operand& b, il_type* type);
il_expr_node* convert_expr_node_to_type(il_expr_node* node, il_type* type, bool is_implicit = true,
                                        bool reinterprets = false);
void promote_operand(operand& op);                       // bit fields by their width
il_type* promoted_type_of_operand(const operand& op);
void promote_ellipsis_argument(operand& op);

// --- As an initialiser: argument, return value, right side of "=" ---

// Converts when C allows it, else reports `failure` with both types and gives an error operand.
bool prep_initializer_operand(operand& op, il_type* type, message_id failure);
bool prep_initializer_operand(operand& op, il_type* type, message_id failure, conversion_occasion occasion);
bool conversion_possible(operand& op, il_type* type, message_id failure); // its messages, without the conversion

void apply_conversion(operand& op, il_type* type, const user_conversion_info& found); // as find_conversion found it
// It found none. `failure`: what to say when it doesn't know why.
void report_impossible_conversion(operand& op, message_id failure, const user_conversion_info& found);

} // namespace fe
