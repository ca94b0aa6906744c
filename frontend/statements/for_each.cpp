// for each (T x in list) f(x);
//
// Microsoft's C++ has it from 2005 on. Its tokens are put in another order, and what they stand for is read:
//
//     { auto &&range = list;  auto at = range.begin(), end = range.end();  for (; at != end; ++at) { T x = *at; f(x); } }
#include <cstring>
#include <utility>

#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/report.h"
#include "frontend/expressions/scan_helpers.h"
#include "frontend/il/constant.h"
#include "frontend/lexer/token.h"
#include "frontend/scopes/lookup.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/statements/construct.h"
#include "frontend/templates/instantiation_scope.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// Tokens to read before the current one.
class inserted_tokens {
 public:
  explicit inserted_tokens(const source_position& at) {
    lex.curr_token_position = lex.curr_token_end_position = at;
    lex.curr_token_start = nullptr;
    lex.curr_token_pragmas = lex.last_token_pragma = nullptr;
  }
  ~inserted_tokens() {
    static_cast<current_token&>(lex) = current_;
    rescan_cached_tokens(tokens_);
  }
  inserted_tokens(const inserted_tokens&) = delete;

  inserted_tokens& operator<<(token_kind kind) {
    lex.curr_token = kind;
    cache_curr_token(tokens_);
    return *this;
  }
  inserted_tokens& operator<<(const char* name) {
    lex.curr_token_locator = null_locator;
    find_symbol(name, strlen(name), lex.curr_token_locator.header);
    lex.curr_token_locator.position = lex.curr_token_position;
    return *this << tok_identifier;
  }
  inserted_tokens& add_error_value() {
    set_error_constant(&lex.curr_token_constant);
    return *this << tok_char_constant;
  }
  inserted_tokens& operator<<(token_cache& more) {
    if (more.first) (tokens_.last ? tokens_.last->next : tokens_.first) = more.first, tokens_.last = more.last;
    more = {};
    return *this;
  }
  // Of the expression that they are, and which isn't read then. Null: it has an error, other than that a name is private.
  il_type* type() {
    token_cache tokens = std::exchange(tokens_, {});
    terminate_token_cache(tokens);
    const bool ignored_access = std::exchange(opt.cplusplus11_sfinae_ignore_access, true);
    il_type* type;
    {
      const trial_reading trial;
      const token_replay replay(tokens);
      const full_expr_context context(ek_unevaluated);
      operand value;
      scan_expr(value);
      type = trial.has_failed() ? nullptr : value.type;
    }
    opt.cplusplus11_sfinae_ignore_access = ignored_access;
    discard_token_cache(tokens);
    return type;
  }

 private:
  const current_token current_ = lex;
  token_cache tokens_{};
};

constexpr char kRange[] = "__range", kAt[] = "__at", kEnd[] = "__end";

symbol* member_of(const il_type* type, const char* member) {
  symbol_header* name;
  find_symbol(member, strlen(member), name);
  return find_class_member(skip_typerefs(type), name, lookup_state(0));
}

} // namespace

// For `auto &&`, which the program itself may not have.
void range_declaration() {
  const bool had_auto = std::exchange(opt.auto_type, true), had_references = std::exchange(opt.rvalue_refs, true);
  declaration_statement(false);
  opt.auto_type = had_auto;
  opt.rvalue_refs = had_references;
}

// for each (int in list)
static bool ends_declarator(token_kind last) {
  return last == tok_identifier || last == tok_rparen || last == tok_rbracket;
}

bool is_for_each() {
  symbol_header* next = nullptr;
  return is_cplusplus() && opt.microsoft_mode && opt.microsoft_version >= 1400 && next_token(next) == tok_identifier &&
         !strcmp(next->name, "each");
}

// for-each-statement: 'for' 'each' '(' (declaration | expression) 'in' expression ')' loop-body
void for_each_statement() {
  get_token();
  get_token();
  if (!required_token(tok_lparen, msg_exp_lparen)) return;
  token_cache element{}, range{};
  stop_token_set end{};
  end.counts[tok_rparen] = end.counts[tok_semicolon] = 1;
  while (!curr_token_is_identifier_named("in") && lex.curr_token != tok_end_of_source && !end.counts[lex.curr_token]) {
    if (opens_bracket(lex.curr_token)) cache_token_stream_until_matching_token(element);
    cache_curr_token(element);
    get_token();
  }
  const bool has_range = lex.curr_token == tok_identifier;
  const bool has_name = !element.last || ends_declarator(element.last->kind);
  if (has_range && !has_name) error_here(msg_exp_id_in_for_each_decl);
  if (has_range) get_token();
  else error_here(msg_exp_in);
  const source_position at = lex.curr_token_position;
  cache_token_stream(range, end);
  required_token(tok_rparen, msg_exp_rparen);
  {
    inserted_tokens tokens(at);
    tokens << tok_auto << tok_and_and << kRange << tok_assign;
    if (has_range) tokens << tok_lparen << range << tok_rparen;
    else tokens.add_error_value(), discard_token_cache(range);
    tokens << tok_semicolon;
    if (has_name) tokens << element;
    else tokens.add_error_value(), discard_token_cache(element);
    tokens << tok_semicolon;
  }
  compound_statement(cs_for_each);
}

// What begin() and end() give can lead from one to the other.
static bool has_ends(const il_type* list, const source_position& at) {
  il_type* types[2];
  for (int i = 0; i < 2; ++i) {
    const char* name = i ? "end" : "begin";
    types[i] = (inserted_tokens(at) << kRange << tok_dot << name << tok_lparen << tok_rparen).type();
    if (!types[i]) return error_at(msg_for_each_no_callable_instance, at, member_of(list, name)), false;
  }
  const bool can_lead = is_pointer_type(types[0]) || is_class_type(types[0]) || is_error_type(types[0]);
  if (can_lead && f_types_are_compatible(types[0], types[1], cf_accept_error | cf_ignore_qualifiers)) return true;
  return error_at(msg_for_each_bad_type, at, list), false;
}

// for each (x in list): x was declared before. False: as something else than a variable.
static bool can_take_elements(const token_cache& element) {
  const cached_token* name = element.first;
  symbol* found =
      name && !name->next && name->kind == tok_identifier ? visible_symbol(name->locator.header) : nullptr;
  if (!found) return true;
  const symbol_kind kind = underlying_symbol(found)->kind;
  if (kind == sk_variable || kind == sk_parameter || kind == sk_field || kind == sk_static_data_member) return true;
  return error_at(msg_bad_for_each_iterator, name->position, found), false;
}

// Behind the range comes the declaration of an element.
void loop_over_range() {
  range_declaration();
  token_cache element{};
  for (; lex.curr_token != tok_semicolon && lex.curr_token != tok_end_of_source; get_token()) cache_curr_token(element);
  get_token();
  const bool can_take = can_take_elements(element);
  symbol_header* name;
  find_symbol(kRange, strlen(kRange), name);
  symbol* range = name->symbols;
  range->is_referenced = true;
  const source_position at = range->position;
  const il_type* type = range->variable->type;
  if (is_reference_type(type)) type = skip_typerefs(type)->pointed_type;
  const auto has = [&](const char* member) { return member_of(type, member); };
  const bool is_array = is_array_type(type), is_unknown = is_error_type(type) || reads_for_errors_alone();
  bool is_list = is_array || (is_class_type(type) && has("begin") && has("end"));
  if (!is_list && !is_unknown) error_at(msg_for_each_bad_type, at, type);
  if (is_list && !is_array && !is_unknown) is_list = has_ends(type, at);
  if (is_list) {
    {
      inserted_tokens tokens(at);
      tokens << tok_auto << kAt << tok_assign << kRange;
      if (!is_array) tokens << tok_dot << "begin" << tok_lparen << tok_rparen;
      tokens << tok_comma << kEnd << tok_assign << kRange;
      if (is_array) tokens << tok_plus << tok_sizeof << kRange << tok_slash << tok_sizeof << tok_star << kRange;
      else tokens << tok_dot << "end" << tok_lparen << tok_rparen;
      tokens << tok_semicolon;
    }
    range_declaration();
    if (!is_array && !is_unknown && !(inserted_tokens(at) << kAt << tok_ne << kEnd).type()) {
      error_at(msg_for_each_lacks_not_equal, at, (inserted_tokens(at) << kAt).type());
      is_list = false;
    }
  }
  {
    inserted_tokens tokens(at);
    tokens << tok_for << tok_lparen << tok_semicolon;
    if (is_list) tokens << kAt << tok_ne << kEnd;
    else tokens.add_error_value();
    tokens << tok_semicolon;
    if (is_list) tokens << tok_incr << kAt;
    tokens << tok_rparen;
    if (can_take) tokens << element;
    else tokens.add_error_value(), discard_token_cache(element);
    tokens << tok_assign;
    if (is_list) tokens << tok_star << kAt;
    else tokens.add_error_value();
    tokens << tok_semicolon;
  }
  for_statement(true);
}

} // namespace fe
