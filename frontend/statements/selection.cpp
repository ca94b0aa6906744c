// if, switch and the loops.
#include <utility>

#include "frontend/declarations/decl_checks.h"
#include "frontend/declarations/declaration.h"
#include "frontend/expressions/full_expression.h"
#include "frontend/il/alloc.h"
#include "frontend/il/operation.h"
#include "frontend/lexer/pragma.h"
#include "frontend/lexer/token.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/cleanup.h"
#include "frontend/statements/construct.h"

namespace fe {
namespace {

// head-start: '('
// False: none came before the statement's end, and the head of the construct is given up.
bool required_head() {
  ++stop_count(tok_semicolon);
  bool found = required_token(tok_lparen, msg_exp_lparen);
  --stop_count(tok_semicolon);
  return found;
}

// head: head-start (condition | integer-condition) ')'
il_expr_node* scan_condition(bool is_switch = false) {
  if (!required_head()) return make_error_operand();
  ++stop_count(tok_rparen);
  il_expr_node* condition = is_switch ? scan_integer_expression() : scan_boolean_controlling_expression();
  --stop_count(tok_rparen);
  required_rparen_behind_value();
  curr_construct().condition_is_true = !is_switch && condition_is_known_true(condition);
  return condition;
}

// A loop behind a return is reported, unless a label inside may be jumped to.
class loop_reachability {
 public:
  loop_reachability() : keyword_(lex.curr_token_position), at_start_(statements.reach) {}
  void check() {
    const stmt_stack_entry& loop = curr_construct();
    if (at_start_.reachable || at_start_.reported || loop.contains_label || loop.contains_case_label) return;
    warning_at(msg_loop_not_reachable, keyword_);
    statements.reach.reported = curr_construct().at_start.reported = true;
  }

 private:
  source_position keyword_;
  reachability at_start_;
};

// loop-body: statement
// The body's statements are silent in an unreachable loop: the loop itself is reported.
void scan_loop_body(loop_reachability& reach, bool has_element = false) {
  bool was_reported = statements.reach.reported;
  statements.reach.reported = true;
  if (statements.reach.reachable) statements.reach.reported = was_reported;
  if (has_element) compound_statement(cs_element);
  else dependent_statement();
  reach.check();
}

void close_loop() {
  define_construct_label(curr_construct().continue_label, "continue label");
  close_construct();
}

} // namespace

// construct-start: keyword
il_statement* open_construct(stmt_stack_kind kind, statement_kind statement) {
  const bool has_no_scope =
      kind == ssk_for && is_cplusplus() && statements.for_scope.is_old() && holds_statement_list();
  il_statement* before = has_no_scope ? curr_construct().last_statement : open_statement_scope();
  il_statement* s = add_statement_at_stmt_pos(statement, statement_start());
  process_curr_construct_pragmas(nullptr, iek_none, s);
  push_stmt_stack(kind, s);
  curr_construct().before = before;
  curr_construct().has_no_scope = has_no_scope;
  if (is_loop(curr_construct()))
    curr_construct().outer_loop_start =
        std::exchange(scopes.stack[scopes.function_scope_index].loop_start, symbols.decl_seq_counter);
  get_token();
  return s;
}

void close_construct() {
  if (scopes.top().kind == sck_condition) pop_scope();
  il_statement *s = curr_construct().statement, *before = curr_construct().before;
  const bool has_no_scope = curr_construct().has_no_scope;
  if (is_loop(curr_construct()))
    scopes.stack[scopes.function_scope_index].loop_start = curr_construct().outer_loop_start;
  pop_stmt_stack();
  add_cleanup_calls(statements.stack.size(), lex.curr_token_position);   // for (T t = ...; ...)
  forget_cleanups(statements.stack.size());
  s->end_position = statements.stack.back().last_statement->end_position;
  if (has_no_scope) put_declaration_before_loop(before);
  else close_statement_scope(before);
}

// if-statement: 'if' head statement ('else' 'if' head statement)* ('else' statement)?
// `else if` goes on in the loop: there may be thousands.
void if_statement() {
  size_t outside = statements.stack.size();
  for (;;) {
    warn_if_unreachable(msg_code_is_unreachable, error_position);
    il_statement* s = open_construct(ssk_if, stmk_if);
    s->expr = scan_condition();
    if (lex.curr_token == tok_semicolon && next_token() != tok_else) remark_here(msg_empty_then_statement);
    ++stop_count(tok_else);
    dependent_statement();
    --stop_count(tok_else);
    if (lex.curr_token != tok_else) break;

    stmt_stack_entry& entry = curr_construct();
    entry.merged.merge(statements.reach);
    entry.in_else_part = true;
    entry.list_block = entry.last_statement = nullptr;
    entry.start = null_source_position;
    statements.reach = entry.at_start;
    get_token();
    if (lex.curr_token == tok_semicolon) remark_here(msg_empty_else_statement);
    if (lex.curr_token != tok_if) {
      dependent_statement();
      break;
    }
  }
  while (statements.stack.size() > outside) close_construct();
}

// switch-statement: 'switch' head statement
void switch_statement() {
  source_position keyword = lex.curr_token_position;
  warn_if_unreachable(msg_code_is_unreachable, error_position);
  size_t first_initialization = statements.switch_initializations.size();
  il_statement* s = open_construct(ssk_switch, stmk_switch);
  s->expr = scan_condition(true);
  if (s->expr->kind == enk_constant && s->expr->constant->kind == ck_integer)
    remark_at(msg_switch_selector_expr_is_constant, s->expr->start_position);
  statements.reach = {};
  statements.switches.emplace_back();
  dependent_statement();
  statements.switches.pop_back();
  report_bypassed_initializations(first_initialization, keyword);
  close_construct();
}

// while-statement: 'while' head loop-body
void while_statement() {
  loop_reachability reach;
  il_statement* s = open_construct(ssk_while, stmk_while);
  s->expr = scan_condition();
  scan_loop_body(reach);
  close_loop();
}

// do-statement: 'do' loop-body 'while' head ';'
void do_statement() {
  loop_reachability reach;
  il_statement* s = open_construct(ssk_do, stmk_end_test_while);
  ++stop_count(tok_while);
  scan_loop_body(reach);
  --stop_count(tok_while);
  required_token(tok_while, msg_exp_while);
  s->expr = scan_condition();          // it may have a "continue", too, in a statement expression
  close_loop();
  s->end_position = lex.curr_token_position;
  required_token(tok_semicolon, msg_exp_semicolon);
}

// for-statement: 'for' '(' (declaration | expression? ';') condition? ';' expression? ')' loop-body
void for_statement(bool has_element) {
  loop_reachability reach;
  il_statement* s = open_construct(ssk_for, stmk_for);
  if (!required_head()) {
    scan_loop_body(reach);
    return close_loop();
  }
  ++stop_count(tok_rparen);
  ++stop_count(tok_semicolon);
  if (declarations_mix_with_statements() && !curr_construct().has_no_scope) scopes.top().head = sh_for;
  curr_construct().in_for_init = true;
  if (declarations_mix_with_statements() && token_starts_declaration()) {
    declaration_statement(false);      // and its ";"
  } else {
    if (lex.curr_token != tok_semicolon) expression_statement();
    required_token(tok_semicolon, msg_exp_semicolon);
  }
  stmt_stack_entry& entry = curr_construct();
  entry.in_for_init = false;
  entry.list_block = entry.last_statement = nullptr;
  entry.condition_is_true = true;      // without a condition
  if (lex.curr_token != tok_semicolon) {
    s->expr = scan_boolean_controlling_expression();
    curr_construct().condition_is_true = condition_is_known_true(s->expr);
  }
  --stop_count(tok_semicolon);
  required_token(tok_semicolon, msg_exp_semicolon);
  if (lex.curr_token != tok_rparen) {
    reachability saved = statements.reach;
    statements.reach = {true, true, false};
    s->for_loop->increment = scan_void_expression();
    statements.reach = saved;
  }
  --stop_count(tok_rparen);
  required_rparen_behind_value();
  scan_loop_body(reach, has_element);
  close_loop();
}

} // namespace fe
