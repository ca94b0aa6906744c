// Values made of parts: of a list in braces, and unions of one member's value.
//
//     (union U)x              a cast to a union: the member that has x's type gets the value
//     void f(union U u);      where U is transparent (GNU C), f(x) passes (union U)x
#include "frontend/base/trace.h"
#include "frontend/expressions/scan_helpers.h"
#include "frontend/folding/fold.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/make_type.h"
#include "frontend/operands/conversion.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {

// A constant stays one, unless the literal is an object that has an address.
void make_initialized_operand(const scanned_initializer& value, il_type* type, bool is_object, operand& op) {
  if (value.constant->kind == ck_error) return init_error_operand(op);
  if (!value.has_dynamic_parts && (!is_object || in_constant_context())) {
    if (is_object && !is_gnu_mode()) return make_constant_variable_operand(value.constant, op);
    make_operand_from_constant(value.constant, op);
    if (op.kind == ok_constant && is_object) op.type = op.constant.type = type;      // (char[]){"abc"} can change
    op.is_literal_object = is_object;
    return;
  }
  il_expr_node* node = alloc_expr_node(enk_temp_init);
  node->type = type;
  node->dynamic_init = make_dynamic_init(value);
  node->is_lvalue = is_object;
  make_operand_from_expr_with_lvalueness(node, op);
  mark_runtime_value(op);
}

void make_union_operand(operand& op, il_type* type, il_field* member) {
  scanned_initializer value{alloc_constant(ck_aggregate), op.kind != ok_constant};
  il_constant *designator = alloc_constant(ck_designator), *element;
  if (op.kind == ok_constant) {
    element = copy_constant(&op.constant);
  } else {
    element = alloc_constant(ck_dynamic_init);
    element->type = op.type;
    element->dynamic_init = alloc_dynamic_init(dik_expression);
    element->dynamic_init->expr = make_node_from_operand(op);
  }
  designator->designated_field = member;
  designator->next = element;
  value.constant->type = type;
  value.constant->first_element = designator;
  value.constant->last_element = element;
  operand saved = op;
  make_initialized_operand(value, type, false, op);
  copy_operand_attributes(op, saved);
}

static bool can_initialize(const operand& op, const il_field* member) {
  if (f_types_are_compatible(op.type, member->type, cf_ignore_qualifiers)) return true;
  if (!is_pointer_type(member->type)) return false;
  if (op.kind == ok_constant && is_null_pointer_constant(&op.constant)) return true;
  return is_pointer_type(op.type) && (is_void_type(skip_typerefs(op.type)->pointed_type) ||
                                      is_void_type(skip_typerefs(member->type)->pointed_type));
}

static il_field* transparent_union_conversion_possible(const operand& op, il_field* member) {
  traced t(3, "transparent_union_conversion_possible");
  while (member && !can_initialize(op, member)) member = member->next;
  return member;
}

// int * for const int *
static il_field* transparent_union_conversion_possible_less(const operand& op, il_field* member) {
  traced t(3, "transparent_union_conversion_possible_less");
  while (member && !interchangeable_types(op.type, member->type)) member = member->next;
  return member;
}

bool convert_to_transparent_union(operand& op, il_type* type) {
  if (op.kind == ok_error || f_types_are_compatible(op.type, type, cf_ignore_qualifiers)) return false;
  il_field* const members = skip_typerefs(type)->first_field;
  il_field* member = transparent_union_conversion_possible(op, members);
  if (!member) member = transparent_union_conversion_possible_less(op, members);
  if (!member) return false;
  traced t(3, "prep_transparent_union_conversion_operand");
  prep_initializer_operand(op, member->type, msg_arg_incompatible_with_param);
  if (op.kind != ok_error) make_union_operand(op, rvalue_type_of(type), member);
  return true;
}

} // namespace fe
