// Microsoft's __if_exists(A::x) { ... }: the tokens in the braces are there when the name is declared. Behind
// __if_not_exists they are when it isn't.
#include "frontend/lexer/pragma.h"
#include "frontend/lexer/token.h"
#include "frontend/names/qualified_name.h"
#include "frontend/scopes/lookup.h"
#include "frontend/templates/instantiation_scope.h"

namespace fe {

static bool is_declared(locator& name) {
  if (name.is_error) return false;
  if (name.is_destructor_name)
    return name.qualifier_class && name.qualifier_class->symbol->class_supplement->destructor;
  return name.is_qualified ? name.symbol : normal_id_lookup(name);
}

// At a name, and leads behind it.
static bool scan_existing_name() {
  bool exists, is_name;
  {
    trial_reading trial;  // what is wrong with the name says that there is none
    join_name();
    locator name = lex.curr_token_locator;
    is_name = lex.curr_token == tok_identifier;
    exists = is_name && is_declared(name) && !trial.has_failed();
  }
  if (is_name) get_token();
  return exists;
}

void keep_or_drop_tokens() {
  const bool is_wanted = lex.curr_token == tok_if_exists;
  pending_pragma *first = lex.curr_token_pragmas, *last = lex.last_token_pragma;
  lex.curr_token_pragmas = lex.last_token_pragma = nullptr;
  get_token();
  ++stop_count(tok_lbrace);
  bool exists = false;
  if (required_token(tok_lparen, msg_exp_lparen)) {
    ++stop_count(tok_rparen);
    exists = scan_existing_name();
    --stop_count(tok_rparen);
    required_token(tok_rparen, msg_exp_rparen);
  }
  --stop_count(tok_lbrace);
  token_cache block{};
  if (required_token_no_advance(tok_lbrace, msg_exp_lbrace)) {
    const cache_scan scan;             // what the block declares may count behind it
    get_token();
    stop_token_set end{};
    end.counts[tok_rbrace] = 1;
    cache_token_stream(block, end);
    if (lex.curr_token == tok_rbrace) get_token();
    else error_here(msg_exp_rbrace);
  }
  if (exists == is_wanted) rescan_cached_tokens(block);
  else discard_token_cache(block);
  if (!first) return;
  last->next = lex.curr_token_pragmas;
  if (!lex.curr_token_pragmas) lex.last_token_pragma = last;
  lex.curr_token_pragmas = first;
}

}  // namespace fe
