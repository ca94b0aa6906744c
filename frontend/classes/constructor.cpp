#include "frontend/classes/constructor.h"

#include "frontend/expressions/full_expression.h"
#include "frontend/il/alloc.h"
#include "frontend/lexer/token.h"
#include "frontend/names/qualified_name.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/symbols/reference.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

enum : uint8_t { ci_field = 2 };       // il_constructor_init::kind; 0 and 1 are bases

// "(1)" or "()", which stands for zero. Null: it needs a constructor itself.
il_dynamic_init* scan_value(il_type* type) {
  get_token();
  if (match_token(tok_rparen)) return alloc_dynamic_init(dik_zero);
  ++stop_count(tok_rparen);
  il_dynamic_init* init = alloc_dynamic_init(dik_expression);
  init->expr = scan_typed_expression(type);
  --stop_count(tok_rparen);
  required_token(tok_rparen, msg_exp_rparen);
  return init;
}

void scan_initializer_of_member(const il_type* class_type) {
  join_name();
  if (lex.curr_token != tok_identifier) return error_here_and_flush_tokens(msg_exp_identifier);
  locator name = lex.curr_token_locator;
  symbol* s = class_qualified_id_lookup(name, const_cast<il_type*>(class_type));
  bool is_own_field = s && s->kind == sk_field && name.symbol == s;
  bool is_plain = is_own_field && !is_class_type(s->field->type) && !is_array_type(s->field->type);
  if (!s && !name.is_error) s = normal_id_lookup(name);
  if (s && s->kind != sk_field && !is_type_name_kind(s->kind)) s = nullptr;
  if (!s && !name.is_error) error_here(msg_not_a_field_or_base_class, name.header->name, class_type);
  get_token();
  if (lex.curr_token != tok_lparen) return error_here_and_flush_tokens(msg_exp_lparen);
  if (!is_plain) {
    if (s) not_supported("initialisers of bases and of members with a class");
    flush_until_matching_token();
    match_token(tok_rparen);
    return;
  }
  record_symbol_reference(su_reference, s, name.position, false);
  il_constructor_init* init = alloc_constructor_init(ci_field);
  init->field = s->field;
  init->dynamic_init = scan_value(s->field->type);
  scopes.curr_function_il_scope->constructor_inits.append(init);
}

} // namespace

void scan_constructor_initializers(il_routine* constructor) {
  const il_type* class_type = skip_typerefs(constructor->type)->routine_supplement->this_class;
  ++stop_count(tok_comma);
  ++stop_count(tok_lbrace);
  do {
    get_token();
    scan_initializer_of_member(class_type);
  } while (lex.curr_token == tok_comma);
  --stop_count(tok_lbrace);
  --stop_count(tok_comma);
}

} // namespace fe
