// Jumps and their targets: goto, break, continue, return; labels, case and default.
//
// break and continue are gotos to labels that their construct makes when the first one asks for it.
#include <iterator>
#include "frontend/classes/closure.h"
#include "frontend/classes/object.h"
#include "frontend/declarations/decl_checks.h"
#include "frontend/base/trace.h"
#include "frontend/expressions/full_expression.h"
#include "frontend/folding/fold.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/make_type.h"
#include "frontend/lexer/pragma.h"
#include "frontend/lexer/token.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/cleanup.h"
#include "frontend/statements/construct.h"
#include "frontend/symbols/reference.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

bool target_restricts_control_flow() { return opt.opencl_level && opt.target_kind && !opt.cpu_target; }

// The innermost construct around the current one that a jump can mean; null: none.
stmt_stack_entry* enclosing(bool loops, bool switches) {
  for (size_t i = statements.stack.size(); i-- > 0;) {
    stmt_stack_entry& entry = statements.stack[i];
    if ((loops && is_loop(entry)) || (switches && entry.kind == ssk_switch)) return &entry;
  }
  return nullptr;
}

// jump-end: ';'
void end_jump(il_statement* s) {
  if (s) s->end_position = lex.curr_token_position;
  required_token(tok_semicolon, msg_exp_semicolon);
}

} // namespace

// --- Labels ---

il_label* make_label(const source_position& at) {
  il_label* label = alloc_label();
  label->decl_position = at;
  add_to_label_list(label);
  return label;
}

// label: identifier
il_label* scan_label(bool is_definition, bool is_local_declaration) {
  traced t(3, "scan_label");
  locator name = lex.curr_token_locator;
  name.symbol = nullptr;
  bool missing = lex.curr_token != tok_identifier;
  if (missing) {
    error_here_and_flush_tokens(msg_exp_identifier);
    name = error_locator();
  }
  symbol* s = missing ? nullptr : find_label_symbol(name.header);
  int32_t depth = is_local_declaration ? scopes.decl_scope_index : scopes.function_scope_index;
  if (s && is_local_declaration) {
    if (s->scope_number == scopes.stack[depth].number) error_here(msg_already_defined, s);
    else s = nullptr;
  }
  if (!s) {
    s = enter_symbol(sk_label, name, depth);
    s->label = alloc_label();
    s->label->is_block_local = is_local_declaration;
    link_entity_to_symbol(s->label, s);
    add_to_label_list(s->label);
  }
  if (is_definition || is_local_declaration)
    record_symbol_declaration(is_definition ? su_definition : su_declaration, s, name.position);
  else record_symbol_reference(su_reference, s, name.position, true);
  if (is_definition) scopes.stack[scopes.function_scope_index].last_label = symbols.decl_seq_counter;
  if (!missing) get_token();
  return s->label;
}

il_statement* define_label(il_label* label) {
  il_statement* s = add_statement_at_stmt_pos(stmk_label, label->decl_position);
  s->label = label;
  label->is_defined = true;
  return s;
}

void define_construct_label(il_label* label, const char* what) {
  if (!label) return;
  define_label(label);
  statements.gotos.here(what);
}

void jump_to_construct_label(il_label*& label, const char* what, const source_position& at,
                             const source_position& end) {
  if (!label) label = make_label(at);
  statements.gotos.here(what);
  il_statement* jump = add_statement_at_stmt_pos(stmk_goto, at);
  jump->end_position = end;
  jump->label = label;
}

// --- Jumps ---

// goto-statement: 'goto' (label | '*' expression) jump-end
void goto_statement() {
  source_position keyword = lex.curr_token_position;
  warn_if_unreachable(msg_code_is_unreachable, error_position);
  bool is_computed = is_gnu_mode() && next_token() == tok_star;
  if (is_computed && opt.strict_mode) diag_here(strict_error_or(sev_warning), msg_nonstd_assigned_goto);
  const source_position start = statement_start();
  il_statement* block = nullptr;
  if (!statements.cleanups.empty()) {    // room for the calls
    block = add_statement_at_stmt_pos(stmk_block, start);
    push_stmt_stack(ssk_compound, block);
  }
  get_token();
  ++stop_count(tok_semicolon);
  il_expr_node* address = nullptr;
  il_label* label = nullptr;
  if (is_computed) {
    get_token();
    address = value_before_cleanup(
        scan_typed_expression(make_pointer_type(void_type()), prec_none, msg_assigned_goto_requires_void_ptr), start);
  } else {
    label = scan_label(false, false);
  }
  il_statement* s = add_statement_at_stmt_pos(is_computed ? stmk_assigned_goto : stmk_goto, start);
  process_curr_construct_pragmas(nullptr, iek_none, s);
  if (is_computed) s->expr = address;
  else s->label = label;
  if (!is_computed || block)
    statements.gotos.jumps.push_back(
        {statements.gotos.here("goto %s", label ? label->name : "*"), label, keyword, block});
  if (block) pop_stmt_stack();
  --stop_count(tok_semicolon);
  if (target_restricts_control_flow()) warning_at(msg_opencl_sema_goto, keyword);
  end_jump(s);
}

// break-statement: 'break' jump-end
void break_statement() {
  source_position at = lex.curr_token_position, end = lex.curr_token_end_position;
  warn_if_unreachable(msg_code_is_unreachable, error_position);
  cannot_bind_to_curr_construct();
  stmt_stack_entry* target = enclosing(true, true);
  if (!target)
    error_here(is_in_closure_for_end() ? msg_break_cannot_be_in_finally_block : msg_break_must_be_in_loop_or_switch);
  get_token();
  if (target) {
    target->merged.merge(statements.reach);
    il_label* label = target->break_label;
    size_t index = target - statements.stack.data();
    add_cleanup_calls(index + 1, at);
    jump_to_construct_label(label, statements.stack[index].kind == ssk_switch ? "switch break" : "break", at, end);
    statements.stack[index].break_label = label;
  }
  end_jump(nullptr);
}

// continue-statement: 'continue' jump-end
void continue_statement() {
  source_position at = lex.curr_token_position, end = lex.curr_token_end_position;
  warn_if_unreachable(msg_code_is_unreachable, error_position);
  cannot_bind_to_curr_construct();
  stmt_stack_entry* target = enclosing(true, false);
  if (!target)
    error_here(is_in_closure_for_end() ? msg_continue_cannot_be_in_finally_block : msg_continue_must_be_in_loop);
  get_token();
  if (target) {
    add_cleanup_calls(target - statements.stack.data() + 1, at);
    jump_to_construct_label(target->continue_label, "continue", at, end);
  }
  end_jump(nullptr);
}

// return-statement: 'return' return-expression? jump-end
void return_statement() {
  warn_if_unreachable(msg_code_is_unreachable, error_position);
  source_position start = statement_start();
  const bool is_refused = is_in_closure_for_end();
  if (is_refused) error_at(msg_return_from_finally, start);
  il_type* any = error_type();
  il_type*& result = is_refused ? any : skip_typerefs(curr_function_scope_routine()->type)->return_type;
  if (in_handler_of_function() && curr_function_scope_routine()->special_kind == sfk_constructor)
    error_at(msg_return_from_ctor_function_try_block_handler, start);
  get_token();
  ++stop_count(tok_semicolon);
  il_expr_node* value = nullptr;
  il_dynamic_init* object = nullptr;
  if (lex.curr_token == tok_semicolon) {
    value = check_missing_return_value(false);
  } else {
    returned_value returned = scan_return_expression(result);
    value = returned.expr;
    object = returned.object;
    if (is_void_type(result) && !is_cplusplus() && value) {  // it is evaluated, and that's all
      add_statement_at_stmt_pos(stmk_expr, start)->expr = value;
      value = nullptr;
    }
  }
  --stop_count(tok_semicolon);
  value = value_before_cleanup(value, start);
  add_cleanup_calls(0, start);
  il_statement* s = add_statement_at_stmt_pos(stmk_return, start);
  process_curr_construct_pragmas(nullptr, iek_none, s);
  s->expr = value;
  s->dynamic_init = object;
  end_jump(s);
}

// --- case and default ---

namespace {

void add_switch_case(il_switch_case_entry* added, stmt_stack_entry& entry) {
  il_switch_stmt_descr& descr = *entry.statement->switch_descr;
  if (!added->case_value) {
    if (descr.default_case) error_at(msg_default_label_appears_more_than_once, added->position);
    else descr.default_case = added;
    return;
  }
  case_table& cases = statements.switches.back();
  auto next = cases.upper_bound(added->case_value);
  il_switch_case_entry *after = next == cases.end() ? nullptr : next->second,
                       *before = next == cases.begin() ? nullptr : std::prev(next)->second;
  auto last_value = [](const il_switch_case_entry* c) { return c->case_range_end ? c->case_range_end : c->case_value; };
  il_switch_case_entry* conflict =
      before && compare_integer_constants(last_value(before), added->case_value) >= 0 ? before
      : after && compare_integer_constants(after->case_value, last_value(added)) <= 0 ? after
                                                                                      : nullptr;
  if (conflict) return error_at(msg_case_label_conflict, added->value_position, conflict->value_position);
  cases.emplace(added->case_value, added);
}

// case-value: constant-expression
il_constant* scan_case_value(const stmt_stack_entry* entry) {
  il_constant value{};
  source_position at = lex.curr_token_position;
  scan_integral_constant_expression(value, true);
  if (!entry || value.kind != ck_integer) return nullptr;
  bool not_folded;
  il_type* type = entry->statement->expr->type;
  if ((is_scoped_enum_type(type) || is_scoped_enum_type(value.type)) &&
      !is_error_type(type) && skip_typerefs(type) != skip_typerefs(value.type)) {
    error_at(msg_bad_initializer_type, at, value.type, type);
    return nullptr;
  }
  if (!is_error_type(type)) type_change_constant(&value, type, true, not_folded, at);
  return value.kind == ck_integer ? shareable_constant(&value) : nullptr;
}

// switch-label: ('case' case-value ('...' case-value)? | 'default') ':'
void scan_switch_label(bool is_default) {
  statements.gotos.here(is_default ? "default label" : "case label");
  source_position start = statement_start(), keyword = lex.curr_token_position;
  curr_construct().contains_case_label = true;
  get_token();
  ++stop_count(tok_colon);
  stmt_stack_entry* target = enclosing(false, true);
  if (!target) error_at(is_default ? msg_default_label_must_be_in_switch : msg_case_label_must_be_in_switch, keyword);
  else if (!is_default && target_restricts_control_flow() && enclosing(true, true) != target)
    error_at(msg_opencl_sema_interlaceswitchloop, keyword);
  size_t index = target ? target - statements.stack.data() : 0;
  const message_id refusal =
      target ? statements.gotos.refusal_within(statements.stack.size() - 1 - index) : message_id(0);
  if (refusal) error_at(refusal, target->statement->position);

  source_position value_position = lex.curr_token_position;
  il_constant *value = nullptr, *range_end = nullptr;
  if (!is_default) {
    value = scan_case_value(target);
    if (is_gnu_mode() && match_token(tok_ellipsis)) {
      range_end = scan_case_value(target);
      if (value && range_end && compare_integer_constants(range_end, value) < 0) {
        error_at(msg_invalid_case_range, value_position);
        range_end = nullptr;
      }
    }
  }
  statements.reach = target ? statements.reach : reachability{true, true, false};
  if (target && (is_default || value)) {
    stmt_stack_entry& entry = statements.stack[index];
    statements.reach.merge(entry.at_start);
    il_statement* s = add_statement_at_stmt_pos(stmk_switch_case, start);
    s->end_position = error_position;
    il_switch_case_entry* added = s->switch_case = alloc_switch_case_entry();
    added->statement = s;
    added->case_value = value;
    added->case_range_end = range_end;
    added->position = keyword;
    added->value_position = value_position;
    add_switch_case(added, entry);
    for (bypassed_initialization& i : statements.switch_initializations)
      if (!refusal && i.block > index && i.block < statements.stack.size()) i.is_bypassed = true;
  } else if (target) {
    statements.reach.merge(statements.stack[index].at_start);
  }
  --stop_count(tok_colon);
  required_token(tok_colon, msg_exp_colon);
}

} // namespace

// case-label: switch-label
void case_label() { scan_switch_label(false); }
// default-label: switch-label
void default_label() { scan_switch_label(true); }

// --- Initialisations that a switch jumps over ---

void note_initialization(il_variable* variable) {
  if (statements.stack.empty()) return;
  statements.gotos.initializations.push_back({statements.gotos.here("initialization of %s", variable->name), variable});
  if (!curr_construct().is_inside_switch) return;
  statements.switch_initializations.push_back({variable, statements.stack.size() - 1, false});
}

void report_bypassed_initializations(size_t first, const source_position& switch_position) {
  auto& list = statements.switch_initializations;
  std::vector<const il_variable*> bypassed;
  for (size_t i = first; i < list.size(); ++i)
    if (list[i].is_bypassed) bypassed.push_back(list[i].variable);
  report_bypassed_variables(bypassed, switch_position, true);
  list.resize(first);
}

} // namespace fe
