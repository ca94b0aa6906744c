#include "frontend/names/namespace.h"

#include "frontend/declarations/decl_checks.h"
#include "frontend/declarations/declaration.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/entity_query.h"
#include "frontend/lexer/token.h"
#include "frontend/names/qualified_name.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/symbols/reference.h"
#include "frontend/symbols/symbol_entry.h"

namespace fe {
namespace {

bool at_namespace_level() { return scopes.decl_scope_index == scopes.namespace_scope_index; }

// What the scope declares of this name.
symbol* declared_here(const locator& name) {
  if (name.is_error) return nullptr;
  if (const il_namespace* space = scopes.stack[scopes.decl_scope_index].assoc_namespace)
    return find_namespace_member(space, name.header, lookup_state(0));
  symbol* s = visible_symbol(name.header);
  return s && s->scope_number == scopes.stack[scopes.decl_scope_index].number ? s : nullptr;
}

symbol* enter_namespace(locator& name, il_namespace* space) {
  symbol* s = enter_symbol(sk_namespace, name, scopes.decl_scope_index);
  s->assoc_namespace = space;
  link_entity_to_symbol(space, s);
  set_parent_namespace_of_symbol(s, space, nullptr);
  add_to_namespace_list(space);
  return s;
}

void scan_body(const scope_opening& opening) {           // at the "{"
  push_scope(opening);
  get_token();
  ++stop_count(tok_rbrace);
  while (lex.curr_token != tok_rbrace && lex.curr_token != tok_end_of_source) {
    uint32_t first = lex.curr_token_sequence_number;
    declaration(true);
    if (lex.curr_token_sequence_number == first) get_token();          // whatever it is, it was reported
  }
  --stop_count(tok_rbrace);
  pop_scope();
  required_token(tok_rbrace, msg_exp_rbrace);
}

void namespace_definition(locator& name) {
  if (!at_namespace_level()) {
    error_at(msg_namespace_def_not_allowed, name.position);
    return skip_declaration();
  }
  symbol* known = declared_here(name);
  if (known && known->kind != sk_namespace) {
    error_at(msg_id_already_declared, name.position, name.header->name);
    name = error_locator();
    known = nullptr;
  }
  scope_opening opening{known ? sck_namespace_extension : sck_namespace};
  if (known) {
    opening.assoc_namespace = resolve_namespace_alias(known->assoc_namespace);
    opening.number = opening.assoc_namespace->scope->number;
  } else {
    opening.assoc_namespace = alloc_namespace(false);
    known = enter_namespace(name, opening.assoc_namespace);
  }
  record_symbol_declaration(su_definition, known, name.position);
  scan_body(opening);
}

void namespace_alias(locator& name) {  // behind the "="
  join_name();
  locator target = lex.curr_token_locator;
  symbol* s = lex.curr_token == tok_identifier ? normal_id_lookup(target, lo_qualifier) : nullptr;
  if (!s || s->kind != sk_namespace) {
    if (!target.is_error) error_here(msg_missing_namespace_name);
    return skip_declaration();
  }
  get_token();
  il_namespace* aliased = resolve_namespace_alias(s->assoc_namespace);
  symbol* known = declared_here(name);
  if (known && known->kind == sk_namespace && resolve_namespace_alias(known->assoc_namespace) == aliased) {
    record_symbol_declaration(su_declaration, known, name.position);
  } else if (known) {
    error_at(msg_already_defined, name.position, known);
  } else {
    il_namespace* alias = alloc_namespace(true);
    alias->aliased_namespace = aliased;
    record_symbol_declaration(su_declaration, enter_namespace(name, alias), name.position);
  }
  required_token(tok_semicolon, msg_exp_semicolon);
}

} // namespace

void namespace_declaration() {
  get_token();
  if (lex.curr_token == tok_lbrace) {
    not_supported("unnamed namespaces");
    return skip_declaration();
  }
  join_name();
  if (lex.curr_token != tok_identifier) {
    error_here(msg_exp_identifier);
    return skip_declaration();
  }
  locator name = lex.curr_token_locator;
  if (name.is_qualified) {
    error_here(msg_qualified_name_not_allowed);
    name = error_locator();
  }
  name.symbol = nullptr;
  get_token();
  if (lex.curr_token == tok_lbrace) return namespace_definition(name);
  if (match_token(tok_assign)) return namespace_alias(name);
  error_here(msg_exp_lbrace);
  skip_declaration();
}

void using_declaration() {
  not_supported("using-declarations");
  skip_declaration();
}

} // namespace fe
