#include "frontend/classes/base_class.h"

#include "frontend/lexer/token.h"

namespace fe {

void scan_base_specifiers() {
  not_supported("base classes");
  while (lex.curr_token != tok_lbrace && lex.curr_token != tok_semicolon && lex.curr_token != tok_end_of_source) get_token();
}

} // namespace fe
