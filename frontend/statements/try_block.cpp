// try { ... } catch (T x) { ... } catch (...) { ... }
#include <utility>

#include "frontend/classes/object.h"
#include "frontend/classes/virtual_function.h"
#include "frontend/declarations/decl_checks.h"
#include "frontend/declarations/decl_specifiers.h"
#include "frontend/declarations/declarator.h"
#include "frontend/expressions/full_expression.h"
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
#include "frontend/types/base_classes.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// False: nothing of this type can be caught, as reported.
bool check_catch_type(const il_type* type, const source_position& at) {
  if (is_error_type(type)) return true;
  const il_type* t = skip_typerefs(type);
  const il_type* object = t->kind == tk_pointer ? t->pointed_type : type;          // references are pointers
  if (is_rvalue_reference_type(type)) {
    error_at(msg_rvalue_reference_catch_type, at);
  } else if (is_incomplete_type(object) && (object == type || !is_void_type(object))) {
    if (object == type) error_at(msg_incomplete_type_not_allowed, at);
    else diag_at(opt.microsoft_mode ? sev_warning : sev_soft_error, msg_ptr_or_ref_to_incomplete_type, at);
    return object != type;
  } else if (object == type && is_abstract_class_type(type)) {
    report_abstract_class(msg_abstract_class_catch_type, t, at);
  } else {
    return true;
  }
  return false;
}

// What is caught: "T x", "T" or "...", which is null.
il_variable* scan_handler_parameter() {
  if (match_token(tok_ellipsis)) return nullptr;
  decl_parse_state state{};
  state.start = lex.curr_token_position;
  decl_specifiers(dso_type | dso_gnu_attributes, state);
  if (state.defines_type) error_at(msg_type_definition_not_allowed, state.start);
  if (!state.has_type_specifier && !state.has_specifier_error)
    report_missing_type_specifier(state.start, state.specifier_type, {false, false, false, true});
  locator name = null_locator;
  name.position = lex.curr_token_position;
  if (token_begins_declarator(true)) declarator(dlo_name | dlo_abstract, state, &name, nullptr);
  il_type* type = state.declared_type;
  if (is_array_type(type)) type = make_pointer_type(skip_typerefs(type)->element_type);
  if (is_function_type(type)) type = make_pointer_type(type);
  if (!check_catch_type(type, state.start)) type = error_type();
  const il_type* caught = skip_typerefs(is_ptr_or_ref_type(type) ? skip_typerefs(type)->pointed_type : type);
  if (is_class_kind(caught->kind) && caught->is_local) remark_at(msg_local_type_used_in_exception, state.start);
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

// The first handler that fits gets the exception.
void check_masked_handler(const il_handler* first, const il_handler& handler) {
  const auto caught = [](const il_handler& h) {
    il_type* type = h.parameter ? h.parameter->type : nullptr;
    return type && is_reference_type(type) ? skip_typerefs(type)->pointed_type : type;
  };
  for (const il_handler* before = first; before != &handler; before = before->next) {
    if (!before->parameter) return error_at(msg_masked_by_default_handler, handler.position);
    if (!handler.parameter) continue;
    il_type *type = skip_typerefs(caught(handler)), *earlier = skip_typerefs(caught(*before));
    if (type->kind == tk_pointer && earlier->kind == tk_pointer && is_class_type(type->pointed_type)) {
      type = skip_typerefs(type->pointed_type);
      earlier = skip_typerefs(earlier->pointed_type);
    }
    if (is_error_type(type) || is_error_type(earlier)) continue;
    if (f_identical_types(type, earlier) ||
        (is_class_type(type) && is_class_type(earlier) && find_base_class(type, earlier)))
      return warning_at(msg_masked_by_handler, handler.position, caught(*before));
  }
}

void scan_handler(il_try_supplement& supplement, il_handler*& last) {
  il_handler* handler = alloc_handler();
  handler->position = lex.curr_token_position;
  (last ? last->next : supplement.handlers) = handler;
  last = handler;
  get_token();
  il_statement* before = open_statement_scope();
  scopes.top().head = supplement.is_function_try_block ? sh_function_handler : sh_handler;
  if (required_token(tok_lparen, msg_exp_lparen)) {
    ++stop_count(tok_rparen);
    source_range range{lex.curr_token_position, lex.curr_token_position};
    if (lex.curr_token == tok_rparen) error_here(msg_missing_exception_declaration);
    else handler->parameter = scan_handler_parameter();
    if (opt.exceptions) check_masked_handler(supplement.handlers, *handler);
    if (opt.exceptions && handler->parameter) begin_with_exception(handler->parameter, range);
    --stop_count(tok_rparen);
    required_token(tok_rparen, msg_exp_rparen);
  }
  compound_statement(cs_handler);
  close_statement_scope(before);
}

} // namespace

bool in_handler_of_function() {
  if (statements.stack.size() < 3 || statements.stack[1].kind != ssk_try_block) return false;
  const il_try_supplement& around = *statements.stack[1].statement->try_supplement;
  return around.is_function_try_block && around.handlers;
}

void throw_again_without_object() {
  const special_function_kind kind = curr_function_scope_routine()->special_kind;
  if (statements.stack.size() != 3 || !statements.reach.reachable ||
      (kind != sfk_constructor && kind != sfk_destructor))
    return;
  il_expr_node* again = alloc_expr_node(enk_throw);
  again->type = void_type();
  again->throw_supplement = nullptr;
  add_statement_at_stmt_pos(stmk_expr, null_source_position)->expr = again;
  statements.reach = {};
}

void try_block_statement() {
  warn_if_unreachable(msg_code_is_unreachable, error_position);
  if (!opt.exceptions) error_here(msg_no_exception_support);
  else if (opt.embedded_cplusplus) soft_error_here(msg_exceptions_in_embedded_cplusplus);
  il_statement* s = open_construct(ssk_try_block, stmk_try_block);
  s->try_supplement->is_function_try_block = std::exchange(statements.begins_function_try_block, false);
  reachability at_start = curr_construct().at_start;
  push_object_lifetime(olk_try_block);
  compound_statement(cs_try_block);
  if (lex.curr_token != tok_catch) error_here(msg_missing_handler);
  for (il_handler* last = nullptr; lex.curr_token == tok_catch;) {
    begin_part(at_start);
    scan_handler(*s->try_supplement, last);
  }
  s->object_lifetime = il.curr_object_lifetime;
  pop_object_lifetime();
  close_construct();
}

// --- What only Microsoft's run-time library can do: it's read, and refused ---

void guarded_statement() {
  not_supported("__try");
  get_token();
  ++statements.open_guards;
  compound_statement(cs_nested);
  --statements.open_guards;
  if (match_token(tok_except)) {
    if (required_token(tok_lparen, msg_exp_lparen)) {
      ++stop_count(tok_rparen);
      scan_integer_expression();
      --stop_count(tok_rparen);
      required_token(tok_rparen, msg_exp_rparen);
    }
  } else if (!match_token(tok_finally)) {
    return error_here(msg_exp_except_or_finally);
  }
  compound_statement(cs_nested);
}

void leave_statement() {
  if (!statements.open_guards) error_here(msg_leave_must_be_in_try);
  get_token();
  required_token(tok_semicolon, msg_exp_semicolon);
}

} // namespace fe
