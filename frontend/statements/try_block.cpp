// try { ... } catch (T x) { ... } catch (...) { ... }
#include "frontend/classes/object.h"
#include "frontend/declarations/decl_checks.h"
#include "frontend/declarations/decl_specifiers.h"
#include "frontend/declarations/declarator.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/il_state.h"
#include "frontend/il/lifetime.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/il/region.h"
#include "frontend/lexer/token.h"
#include "frontend/operands/conversion.h"
#include "frontend/operands/expr_stack.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/construct.h"
#include "frontend/symbols/reference.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// What is caught: "T x", "T" or "...", which is null.
il_variable* scan_handler_parameter() {
  if (match_token(tok_ellipsis)) return nullptr;
  decl_parse_state state{};
  state.start = lex.curr_token_position;
  decl_specifiers(dso_type | dso_gnu_attributes, state);
  locator name = null_locator;
  name.position = lex.curr_token_position;
  if (token_begins_declarator(true)) declarator(dlo_name | dlo_abstract, state, &name, nullptr);
  il_type* type = state.declared_type;
  if (is_array_type(type)) type = make_pointer_type(skip_typerefs(type)->element_type);
  if (is_function_type(type)) type = make_pointer_type(type);
  if (is_incomplete_type(type) && !is_error_type(type)) {
    error_at(msg_incomplete_type_not_allowed, state.start);
    type = error_type();
  }
  il_variable* variable = make_variable(type, sc_auto, scopes.decl_scope_index);
  variable->is_handler_parameter = true;
  if (!name.header) return variable;
  symbol* s = enter_symbol(sk_variable, name, scopes.decl_scope_index);
  s->variable = variable;
  link_entity_to_symbol(variable, s);
  record_symbol_declaration(su_definition, s, name.position);
  record_decl_positions(variable, state.positions);
  note_variable_set(s);
  return variable;
}

il_variable* caught_object_address() {
  il_variable*& variable = statements.caught_object_address;
  if (variable) return variable;
  int32_t region;
  switch_to_file_scope_il_region(region);
  variable = make_variable(make_pointer_type(void_type()), sc_extern, 0);
  variable->name = "__caught_object_address";
  variable->linkage = lk_c;
  switch_to_il_region(region);
  return variable;
}

// "T x" begins as a copy of the exception, "T &x" is the exception.
void begin_with_exception(il_variable* parameter, const source_range& range) {
  if (is_error_type(parameter->type)) return;
  full_expr_context context(ek_normal);
  const bool is_reference = is_reference_type(parameter->type);
  il_type* type = is_reference ? skip_typerefs(parameter->type)->pointed_type : rvalue_type_of(parameter->type);
  il_expr_node* address = make_cast_operation(make_variable_operand(caught_object_address()), make_pointer_type(type));
  operand caught;
  make_lvalue_operand_from_expr(make_indirection_operation(address), caught);
  il_dynamic_init* init;
  if (!is_reference && constructed_class(type)) {
    set_operand_positions(caught, range.start, range.end);
    arg_operand_list arguments{};
    append_arg_operand(caught, arguments);
    init = construct_object(type, arguments, range);
  } else {
    init = alloc_dynamic_init(dik_expression);
    if (!is_reference) convert_operand_value(caught);
    init->expr = make_node_from_operand(caught);
    if (is_reference) init->expr = make_reference_to_operation(init->expr);
  }
  if (!init) return;
  wrap_up_initializer(init);
  init->variable = parameter;
  parameter->init_kind = initk_dynamic;
  parameter->dynamic_initializer = init;
}

// Control comes to a handler from anywhere in the block.
void begin_part(reachability& at_start) {
  stmt_stack_entry& entry = curr_construct();
  entry.merged.merge(statements.reach);
  entry.list_block = entry.last_statement = nullptr;
  entry.start = null_source_position;
  statements.reach = at_start;
}

void scan_handler(il_try_supplement& supplement, il_handler*& last) {
  il_handler* handler = alloc_handler();
  handler->position = lex.curr_token_position;
  (last ? last->next : supplement.handlers) = handler;
  last = handler;
  get_token();
  il_statement* before = open_statement_scope();
  if (required_token(tok_lparen, msg_exp_lparen)) {
    ++stop_count(tok_rparen);
    source_range range{lex.curr_token_position, lex.curr_token_position};
    handler->parameter = scan_handler_parameter();
    if (opt.exceptions && handler->parameter) begin_with_exception(handler->parameter, range);
    --stop_count(tok_rparen);
    required_token(tok_rparen, msg_exp_rparen);
  }
  compound_statement(cs_nested);
  close_statement_scope(before);
}

} // namespace

void try_block_statement() {
  warn_if_unreachable(msg_code_is_unreachable, error_position);
  if (!opt.exceptions) error_here(msg_no_exception_support);
  il_statement* s = open_construct(ssk_try_block, stmk_try_block);
  reachability at_start = curr_construct().at_start;
  push_object_lifetime(olk_try_block);
  compound_statement(cs_nested);
  if (lex.curr_token != tok_catch) error_here(msg_missing_handler);
  for (il_handler* last = nullptr; lex.curr_token == tok_catch;) {
    begin_part(at_start);
    scan_handler(*s->try_supplement, last);
  }
  s->object_lifetime = il.curr_object_lifetime;
  pop_object_lifetime();
  close_construct();
}

} // namespace fe
