#include "frontend/lexer/lexer.h"

namespace fe {

token_kind get_token() {
  pp_token t;
  next_pp_token(t);
  return lex.curr_token = t.kind;
}

} // namespace fe
