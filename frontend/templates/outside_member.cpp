#include "frontend/templates/outside_member.h"

#include "frontend/declarations/declaration.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/entity.h"
#include "frontend/lexer/token.h"
#include "frontend/names/qualified_name.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/scopes/using_directive.h"
#include "frontend/symbols/reference.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/templates/class_template.h"
#include "frontend/templates/definition_check.h"
#include "frontend/templates/function_template.h"
#include "frontend/templates/instantiation_scope.h"
#include "frontend/templates/pattern.h"
#include "frontend/templates/state.h"
#include "frontend/templates/template_declaration.h"
#include "frontend/templates/template_id.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// The name that a declaration declares, as far as its tokens tell: "T N::A<T>::f(" has N, A, f.
class declared_name {
 public:
  struct part { symbol_header* name; uint32_t args; };   // args: the place of its "<"; 0: it has none
  std::vector<part> parts;
  symbol_header* member = nullptr;     // the last one, as the class knows it
  uint32_t first_token, member_token;  // where all of it begins, and where the member's own name
  bool is_class = false;

  void find() {                        // in a replay of the declaration
    is_class = begins_class(lex.curr_token);
    for (bool behind_name = false;;) {
      switch (lex.curr_token) {
        case tok_identifier: case tok_colon_colon: case tok_operator: case tok_tilde:
          scan_name();
          behind_name = true;
          continue;
        case tok_lparen:
          if (behind_name) return;     // the parameters
          flush_until_matching_token();
          break;
        case tok_attribute: case tok_decltype: case tok_typeof: case tok_underlying_type:
          get_token();
          flush_until_matching_token();
          break;
        case tok_typename:             // a type
          get_token();
          scan_name();
          parts.clear();
          behind_name = false;
          continue;
        case tok_lbrace:
        case tok_colon:
        case tok_assign:
        case tok_semicolon:
        case tok_lbracket:
        case tok_end_of_source: return;
        default: break;
      }
      behind_name = false;
      get_token();
    }
  }

 private:
  void scan_name() {
    parts.clear();
    member = nullptr;
    first_token = lex.curr_token_sequence_number;
    match_token(tok_colon_colon);
    for (;;) {
      match_token(tok_template);
      member_token = lex.curr_token_sequence_number;
      const bool is_destructor = match_token(tok_tilde);
      if (lex.curr_token == tok_operator) return scan_operator();
      if (lex.curr_token != tok_identifier) return;
      part p{lex.curr_token_locator.header, 0};
      member = is_destructor ? destructor_symbol_header(p.name) : p.name;
      get_token();
      if (lex.curr_token == tok_lt && p.name->names_template) {
        p.args = lex.curr_token_sequence_number;
        token_cache list{};
        cache_template_argument_list(list);
        discard_token_cache(list);
        get_token();
      }
      parts.push_back(p);
      if (!match_token(tok_colon_colon)) return;
    }
  }

  void scan_operator() {
    get_token();
    std::string text = lex.curr_token == tok_identifier ? "" : token_kind_names[lex.curr_token];
    const bool is_pair = lex.curr_token == tok_lparen || lex.curr_token == tok_lbracket;
    const bool allocates = lex.curr_token == tok_new || lex.curr_token == tok_delete;
    get_token();
    if (is_pair) text = text == "(" ? "()" : "[]", get_token();
    if (allocates && lex.curr_token == tok_lbracket) text += "[]", get_token(), get_token();
    const uint8_t kind = operator_kind_of_text(text.c_str());
    member = kind ? opname_symbol_header(kind) : error_symbol_header();  // a conversion: one name for all
    parts.push_back({member, 0});
    while (lex.curr_token != tok_lparen && lex.curr_token != tok_end_of_source) get_token();
  }
};

// What the class says of the member: T A<T>::f() { ... }, and A has no f. False: the definition is none.
bool fits_declaration(const template_symbol_supplement& of, const declared_name& name, bool is_template,
                      const source_position& at) {
  const symbol_header* own = of.symbol->header;
  if (!of.checked_class || name.parts[name.parts.size() - 2].name != own || name.member == own ||
      name.member == destructor_symbol_header(own) || name.member == error_symbol_header())
    return true;
  const symbol* s = own_class_member(of.checked_class, name.member);
  if (!s && find_class_member(of.checked_class, name.member, lookup_state(0)))
    return error_at(msg_inherited_member_not_allowed, at), false;
  if (!s) return error_at(msg_not_an_actual_member, at, of.symbol, name.member->name), false;
  if (s->kind == sk_field) return error_at(msg_field_defined_outside_class, at), false;
  if (s->kind != sk_static_data_member && s->kind != sk_member_function) return true;
  if (is_template) return error_at(msg_template_depth_mismatch, at, s), false;
  const auto known = of.outside_members.find(name.member);
  if (known != of.outside_members.end()) return error_at(msg_already_defined, at, s), false;
  return true;
}

// The class template that one of the parts in front of the last names with arguments; null: there is none.
symbol* class_template_in(const declared_name& name, uint32_t& args) {
  symbol* s = nullptr;
  for (size_t i = 0; i + 1 < name.parts.size(); ++i) {
    const declared_name::part& part = name.parts[i];
    if (!s) s = visible_symbol(part.name);
    else if (s->kind == sk_namespace) s = find_in_namespace(s->assoc_namespace, part.name, lookup_state(lo_qualifier));
    else return nullptr;
    if (!s) return nullptr;
    s = underlying_symbol(s);
    args = part.args;
    if (s->kind == sk_class_template && part.args) return s;
  }
  return nullptr;
}

// Of A<T> the template itself, of A<T *> its specialisation. Null: A<int>, a class.
template_symbol_supplement* described_template(symbol* named, const template_params& params, token_cache tokens,
                                               uint32_t args) {
  pattern_reading pattern(params);
  token_replay replay(tokens);
  while (lex.curr_token_sequence_number != args && lex.curr_token != tok_end_of_source) get_token();
  const symbol* s = scan_template_id(named, lex.curr_token_position);
  const template_instance* instance = s ? s->class_supplement->instance : nullptr;
  if (!instance || !skip_typerefs(s->type)->is_nonreal) return nullptr;
  if (equal_template_args(instance->args, own_parameters_as_args(params)) &&
      instance->of->params.size() == params.size())
    return instance->of;
  for (template_symbol_supplement* specialization : instance->of->partial_specializations)
    if (equal_template_args(specialization->pattern_args, instance->args)) return specialization;
  error_here(msg_not_compatible_with_previous_decl, named);
  return nullptr;
}

// The class that the template's own reading made, or the one in it that is named: A<T>::N::f. Null: there is none.
il_type* checked_class_of(const template_symbol_supplement& of, const declared_name& name) {
  il_type* class_type = of.checked_class;
  size_t i = 0;
  while (i < name.parts.size() && name.parts[i].name != of.symbol->header) ++i;
  for (++i; class_type && i + 1 < name.parts.size(); ++i) {
    const symbol* s = own_class_member(class_type, name.parts[i].name);
    const bool is_class = s && is_tag_kind(s->kind) && s->is_defined && s->kind != sk_enum;
    class_type = is_class ? s->type : nullptr;
  }
  return class_type;
}

// "int f(T t) { ... }" of "int A<T>::f(T t) { ... }", as it would stand in the class.
token_cache without_qualifier(const token_cache& tokens, const declared_name& name) {
  token_cache result{}, copy = copy_of_token_cache(tokens);
  bool is_in_qualifier = false;
  for (cached_token *t = copy.first, *next; t; t = next) {
    next = t->next;
    if (t->sequence_number == name.first_token) is_in_qualifier = true;
    if (t->sequence_number == name.member_token) is_in_qualifier = false;
    if (is_in_qualifier) continue;
    t->next = nullptr;
    (result.last ? result.last->next : result.first) = t;
    result.last = t;
  }
  return result;
}

const symbol_header* key_of(const symbol* member) {
  const bool is_conversion = member->kind == sk_member_function && member->routine->special_kind == sfk_conversion;
  return is_conversion ? error_symbol_header() : member->header;
}

bool has_definition(const symbol* member) {
  switch (member->kind) {
    case sk_function_template: return member->template_supplement->definition.tokens.first;
    case sk_class_template: return member->template_supplement->tokens.first;
    case sk_class_or_struct: case sk_union: return member->is_defined;
    default: return member->is_instantiated;
  }
}

void read_definition(const outside_member& definition) {
  if (definition.inner.empty()) {
    token_replay tokens(definition.tokens);
    return declaration(true);
  }
  const token_cache tokens = copy_of_token_cache(definition.tokens);
  template_params inner = definition.inner;
  if (definition.is_class) class_template_declaration(std::move(inner), tokens, definition.params);
  else function_template_declaration(std::move(inner), tokens, definition.params);
}

} // namespace

static bool is_storage_class(token_kind token) {
  return token == tok_static || token == tok_extern || token == tok_register || token == tok_auto;
}

bool keep_outside_member(std::vector<template_params>& headers, token_cache tokens) {
  declared_name name;
  {
    token_replay replay(tokens);
    name.find();
  }
  uint32_t args = 0;
  symbol* named = name.parts.size() > 1 ? class_template_in(name, args) : nullptr;
  if (!named) return false;
  if (tokens.first->kind == tok_friend) {
    error_at(msg_not_supported, tokens.first->position, "a class template's member as a friend");
    return true;
  }
  template_symbol_supplement* of = described_template(named, headers[0], tokens, args);
  if (!of) return false;
  if (!may_declare_here(of->symbol)) {
    error_at(msg_bad_scope_for_definition, tokens.first->position, of->symbol);
    discard_token_cache(tokens);
    return true;
  }
  for (const template_param& param : headers[0])
    if (param.has_default) error_at(msg_default_template_arg_outside_class, param.name.position);
  if (is_storage_class(tokens.first->kind)) {
    error_at(msg_storage_class_not_allowed, tokens.first->position);
    tokens.first = tokens.first->next;                     // each instance would say it again
  }
  if (!fits_declaration(*of, name, headers.size() > 1, tokens.first->position)) {
    discard_token_cache(tokens);
    return true;
  }
  outside_member member{std::move(headers[0]), {}, tokens, name.is_class};
  if (headers.size() > 1) member.inner = std::move(headers[1]);
  il_type* checked = member.is_class || !checks_function_bodies() ? nullptr : checked_class_of(*of, name);
  if (checked) check_outside_function(*of, member, checked, name.member, without_qualifier(tokens, name));
  of->outside_members[name.member].push_back(std::move(member));
  return true;
}

bool is_wanted_definition(const symbol* member) {
  return !templates.wanted_member || templates.wanted_member == member;
}

bool read_outside_definition(const symbol* member) {
  const template_instance* instance = instance_around(member->parent_class);
  if (!instance || !instance->source || instance->is_check) return false;
  auto found = instance->source->outside_members.find(key_of(member));
  if (found == instance->source->outside_members.end()) return false;
  const bool is_template = member->kind == sk_class_template || member->kind == sk_function_template;
  const bool is_class = member->kind == sk_class_template || is_tag_kind(member->kind);
  const outside_member& first = found->second.front();
  if (found->second.size() == 1 && first.inner.empty() == is_template && !member->is_overload_member) {
    error_at(msg_template_depth_mismatch, first.tokens.first->position, member);
    instance->source->outside_members.erase(found);  // said once
    return false;
  }
  for (const outside_member& definition : found->second) {
    if (definition.inner.empty() == is_template || definition.is_class != is_class || has_definition(member)) continue;
    instantiation_context context(member, error_position);
    instantiation_scope scope;
    push_scopes_of_template(instance->source->symbol);
    push_template_arguments(definition.params, instance->source_args);
    templates.wanted_member = member;
    read_definition(definition);
  }
  return has_definition(member);
}

} // namespace fe
