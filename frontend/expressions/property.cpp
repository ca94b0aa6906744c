#include "frontend/expressions/property.h"

#include <cstring>

#include "frontend/diagnostics/report.h"
#include "frontend/expressions/expression.h"
#include "frontend/il/entity.h"
#include "frontend/il/operation.h"
#include "frontend/names/access.h"
#include "frontend/operands/build.h"
#include "frontend/operands/conversion.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// The function for reading or writing; null after a message.
symbol* find_accessor(const symbol* member, bool writes, const source_position& at) {
  const il_property_descr& property = *member->variable->property_descr;
  const char* name = writes ? property.setter_name : property.getter_name;
  locator accessor = null_locator;
  if (name) {
    find_symbol(name, uint32_t(strlen(name)), accessor.header);
    const symbol* found = class_qualified_id_lookup(accessor, member->parent_class);
    if (found && (found->kind == sk_member_function || found->kind == sk_overloaded_function ||
                  found->kind == sk_function_template))
      return accessor.symbol;
    error_in_expr_at(writes ? msg_missing_property_put : msg_missing_property_get, at, name);
  } else {
    error_in_expr_at(writes ? msg_property_without_put : msg_property_without_get, at);
  }
  return nullptr;
}

// `value` null: reads.
void call_accessor(operand& op, const operand* value) {
  const source_position start = op.start_position, end = value ? value->end_position : op.end_position;
  arg_operand_list arguments{};
  for (const arg_operand* a = op.subscripts; a; a = a->next) append_arg_operand(a->operand, arguments);
  if (value) append_arg_operand(*value, arguments);
  symbol* accessor = find_accessor(op.symbol, value, start);
  if (!accessor) {
    convert_operand_to_error(op);
    return drop_arg_operand_list(arguments);
  }
  if (constant_is_required() || in_expression_of(ek_integral_constant)) {
    drop_arg_operand_list(arguments);
    return error_on_operand(msg_expr_not_constant, op);
  }
  make_operand_from_expr_with_lvalueness(op.object, op);
  set_operand_positions(op, start, end);
  call_member_function(op, accessor, arguments, end);
}

// The same property of the same object. What tells the object happens once.
operand second_use(operand& op) {
  operand object, copied, again = op;
  make_operand_from_expr_with_lvalueness(op.object, object);
  copy_operand_for_reuse(object, copied);
  op.object = make_node_from_operand(object);
  again.object = make_node_from_operand(copied);
  arg_operand_list subscripts{};
  for (arg_operand* a = op.subscripts; a; a = a->next) {
    copy_operand_for_reuse(a->operand, copied);
    append_arg_operand(copied, subscripts);
  }
  again.subscripts = subscripts.first;
  return again;
}

token_kind plain_operator(token_kind op) {
  switch (op) {
    case tok_star_assign: return tok_star;
    case tok_slash_assign: return tok_slash;
    case tok_percent_assign: return tok_percent;
    case tok_plus_assign:
    case tok_incr: return tok_plus;
    case tok_minus_assign:
    case tok_decr: return tok_minus;
    case tok_shl_assign: return tok_shl;
    case tok_shr_assign: return tok_shr;
    case tok_amp_assign: return tok_amp;
    case tok_caret_assign: return tok_caret;
    case tok_bar_assign: return tok_bar;
    default: return tok_error;
  }
}

}  // namespace

bool is_property(const symbol* member) {
  return member->kind == sk_static_data_member && member->variable->property_descr;
}

void make_property_operand(operand& op, symbol* member, bool through_pointer) {
  il_expr_node* object = make_node_from_operand(op);
  const source_position start = op.start_position, end = op.end_position;
  init_operand(ok_property_ref, op);
  op.type = member->variable->type;
  op.state = os_lvalue;
  op.symbol = member;
  op.object = through_pointer ? make_indirection_operation(object) : object;
  op.subscripts = nullptr;
  set_operand_positions(op, start, end);
}

bool changes_property(token_kind next) {
  return next == tok_lbracket || next == tok_assign || plain_operator(next) > tok_error;
}

void read_property(operand& op) { call_accessor(op, nullptr); }

void build_operator_on_property(const operator_use& use, bool is_postfix) {
  operand& property = use.left;
  if (use.op == tok_lbracket) {
    arg_operand_list subscripts{property.subscripts, property.subscripts};
    while (subscripts.last && subscripts.last->next) subscripts.last = subscripts.last->next;
    append_arg_operand(*use.right, subscripts);
    property.subscripts = subscripts.first;
    return;
  }
  if (use.op == tok_assign) return call_accessor(property, use.right);
  operand value = second_use(property), one, old;
  make_int_constant_operand(1, one);
  read_property(value);
  if (value.kind == ok_error) return convert_operand_to_error(property);
  const bool gives_old = is_postfix && !is_class_type(value.type);       // p->w++ is what w was
  if (gives_old) {
    convert_operand_value(value);        // also where get() gives a reference
    copy_operand_for_reuse(value, old);
  }
  build_operator({plain_operator(use.op), use.at, value, use.right ? use.right : &one});
  call_accessor(property, &value);
  if (gives_old && property.kind != ok_error && old.kind != ok_error)
    make_binary_operation_operand(eok_comma, property, old, old.type, property);
}

}  // namespace fe
