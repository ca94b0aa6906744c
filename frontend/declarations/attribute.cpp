#include "frontend/declarations/attribute.h"

#include "frontend/diagnostics/report.h"
#include "frontend/lexer/token.h"

namespace fe {

il_attribute* scan_attributes(attribute_placement) {
  while (lex.curr_token == tok_attribute || lex.curr_token == tok_declspec) {
    not_supported("attributes");
    get_token();
    if (lex.curr_token != tok_lparen) break;
    flush_until_matching_token();
    match_token(tok_rparen);
  }
  return nullptr;
}

void append_attributes(il_attribute*& list, il_attribute* more) {
  il_attribute** link = &list;
  while (*link) link = &(*link)->next;
  *link = more;
}

il_attribute* copy_attribute_list(const il_attribute*) { return nullptr; }
il_attribute* take_type_attributes(il_attribute*&) { return nullptr; }
il_attribute* copy_parameter_attributes(const il_param_type*) { return nullptr; }
void apply_attributes(il_attribute*, void*, il_entry_kind) {}
void apply_type_attributes(il_type*&, il_attribute*, decl_parse_state&) {}
void apply_typedef_type_attributes(il_type*&, il_attribute*&, decl_parse_state&) {}
void split_specifier_attributes(decl_parse_state&) {}

} // namespace fe
