#include "frontend/names/qualified_name.h"

#include "frontend/declarations/decl_checks.h"
#include "frontend/lexer/token.h"

namespace fe {
namespace {

// Leaves its last token current: "operator+", "operator()", "operator new[]", "operator int".
void read_operator_name() {
  get_token();
  bool takes_brackets = lex.curr_token == tok_new || lex.curr_token == tok_delete;
  if (lex.curr_token == tok_lparen || lex.curr_token == tok_lbracket ||
      (takes_brackets && next_token() == tok_lbracket)) {
    if (takes_brackets) get_token();
    get_token();
    return;
  }
  bool is_conversion = token_kind_is_word(lex.curr_token) || lex.curr_token == tok_identifier;
  while (is_conversion && !takes_brackets && next_token() != tok_lparen && next_token() != tok_end_of_source) get_token();
}

bool begins_qualified_name() {
  if (lex.curr_token == tok_identifier) return !lex.curr_token_locator.is_error && next_token() == tok_colon_colon;
  if (lex.curr_token != tok_colon_colon) return false;
  token_kind next = next_token();
  return next == tok_identifier || next == tok_operator;
}

void read_qualified_name() {
  while (lex.curr_token == tok_colon_colon || next_token() == tok_colon_colon) {
    get_token();
    if (lex.curr_token == tok_colon_colon) get_token();
    if (lex.curr_token == tok_tilde) get_token();
    if (lex.curr_token == tok_operator) return read_operator_name();
  }
}

} // namespace

void join_name_tokens() {
  source_position start = lex.curr_token_position;
  if (lex.curr_token == tok_operator) {
    not_supported("operator functions");
    read_operator_name();
  } else if (begins_qualified_name()) {
    not_supported("qualified names");
    read_qualified_name();
  } else {
    return;
  }
  lex.curr_token = tok_identifier;
  lex.curr_token_position = start;
  lex.curr_token_locator = error_locator();
}

} // namespace fe
