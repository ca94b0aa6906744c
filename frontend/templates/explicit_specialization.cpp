#include "frontend/templates/explicit_specialization.h"

#include "frontend/base/settings.h"
#include "frontend/classes/member_function.h"
#include "frontend/classes/object_space.h"
#include "frontend/classes/open_class.h"
#include "frontend/declarations/declaration.h"
#include "frontend/declarations/declarator.h"
#include "frontend/declarations/exception_spec.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/make_type.h"
#include "frontend/names/qualified_name.h"
#include "frontend/scopes/lookup.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/templates/function_template.h"
#include "frontend/templates/state.h"
#include "frontend/templates/template_declaration.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// Behind "struct": what "A<int>" is; null: nothing. Leaves the token behind it current.
const symbol* scan_named_class(source_position& at) {
  at = lex.curr_token_position;
  join_name();
  if (lex.curr_token != tok_identifier) return nullptr;
  const symbol* s = lex.curr_token_locator.symbol;
  get_token();
  return s;
}

// What was read of the template already would differ.
bool check_first_use(const symbol* s, const source_position& first_use, bool was_used, const source_position& at) {
  if (was_used) error_at(msg_specialization_of_referenced_entity_pos, at, s, first_use);
  return !was_used;
}

// True: it's a class, and done.
bool specialize_class(const token_cache& tokens) {
  token_replay replay(tokens);
  if (!match_class_key()) return false;
  source_position at;
  const symbol* named = scan_named_class(at);
  template_instance* instance = instance_named(named);
  const bool is_class = lex.curr_token == tok_lbrace || lex.curr_token == tok_colon || lex.curr_token == tok_semicolon;
  if (!is_class) return false;         // struct S f<int>() { ... }
  if (named && names_unknown_type(named)) return true;
  if (!instance) return error_at(msg_not_specializable, at, named), true;
  if (!instance->is_specialized &&
      !check_first_use(instance->instance_symbol, instance->first_use, instance->is_begun, at))
    return true;
  instance->is_specialized = true;
  token_replay again(tokens);
  declaration(true);
  return true;
}

bool has_function_template(const symbol* s) {
  s = underlying_symbol(const_cast<symbol*>(s));
  if (s->kind == sk_function_template) return true;
  for (const symbol* member = s->kind == sk_overloaded_function ? s->overloads : nullptr; member;
       member = member->next_in_scope)
    if (underlying_symbol(const_cast<symbol*>(member))->kind == sk_function_template) return true;
  return false;
}

// A member function or variable of an instance: what its template says of it doesn't count.
void specialize_member(symbol* s, const source_position& at) {
  source_position first_use;
  for (const needed_instance& needed : symbols.needed_instances)
    if (needed.symbol == s) first_use = needed.at;
  if (!check_first_use(s, first_use, s->is_needed_instance, at)) return;
  if (s->kind == sk_member_function) {
    templates.member_bodies.erase(s->routine);
    s->routine->is_template_instance = false;
    s->routine->is_specialization = true;
  } else {
    s->variable->is_template_instance = false;
    s->variable->is_specialization = true;
  }
}

// The function of this name and type, or what else has the name.
symbol* member_of_type(symbol* named, il_type* type) {
  if (named->kind != sk_overloaded_function && named->kind != sk_member_function) return named;
  symbol* s = is_function_type(type) ? function_with_params(named, type) : nullptr;
  return s ? underlying_symbol(s) : nullptr;
}

// A member of a class that is no template itself?
bool declares_plain_member(const function_declaration& f, symbol* named) {
  if (!f.name.is_class_qualified || !named) return false;
  return !has_function_template(named) || (is_function_type(f.state.declared_type) &&
                                           function_with_params(named, f.state.declared_type));
}

symbol* declared_instance(const function_declaration& f) {
  symbol* named = f.name.is_qualified ? named_functions(f.state, f.name) : visible_declaration(f.name);
  if (f.name.is_error) return nullptr;
  if (!named) return error_at(msg_not_a_template_in_scope, f.name.position, f.name.header->name), nullptr;
  if (!has_function_template(named)) return nullptr;
  symbol* s = function_instance_in_set(named, f.state.declared_type);
  if (!s) error_at(msg_no_match_for_type_of_overloaded_function, f.name.position, underlying_symbol(named));
  return s;
}

} // namespace

void explicit_specialization(token_cache tokens) {
  if (specialize_class(tokens)) return;
  function_declaration f;
  {
    token_replay replay(tokens);
    scan_function_declaration(f, false);
    symbol* named = named_functions(f.state, f.name);
    if (!declares_plain_member(f, named)) {
      symbol* s = is_function_type(f.state.declared_type) ? declared_instance(f) : nullptr;
      template_instance* instance = s ? s->function_instance : nullptr;
      if (!s && !f.name.is_error && !is_function_type(f.state.declared_type))
        error_at(msg_not_specializable, f.name.position, named);
      if (!s || (!instance->is_specialized &&
                 !check_first_use(s, instance->first_use, s->is_needed_instance, f.name.position)))
        return;
      if (f.is_definition && s->routine->is_defined) return error_at(msg_already_defined, f.name.position, s);
      check_exception_spec(f.state.declared_type, s, f.name.position, !instance->is_specialized);
      instance->is_specialized = true;
      s->routine->is_specialization = true;
      s->routine->is_template_instance = false;
      return f.is_definition ? define_function_instance(s->routine, f) : free_param_ids(f.params);
    }
    free_param_ids(f.params);
    named = member_of_type(named, f.state.declared_type);
    if (named && (named->kind == sk_member_function || named->kind == sk_static_data_member))
      specialize_member(named, f.name.position);
  }
  token_replay again(tokens);
  declaration(true);
}

// --- template struct A<int>; ---

namespace {

class instantiation_directive {
 public:
  instantiation_directive(bool is_elsewhere, const source_position& at) : is_elsewhere_(is_elsewhere), at_(at) {}

  // "struct A<int>;", at "struct". False: it declares a function or variable.
  bool instantiate_class() {
    if (!match_class_key()) return false;
    source_position at;
    template_instance* instance = instance_named(scan_named_class(at));
    if (lex.curr_token != tok_semicolon) return false;
    if (instance) instantiate_class(*instance);
    else if (!lex.curr_token_locator.is_error) error_at(msg_not_instantiable, at, lex.curr_token_locator.symbol);
    return true;
  }

  // "A<int>", "A<int>::f"
  void instantiate_named() {
    match_class_key();
    join_name();
    locator name = lex.curr_token_locator;
    symbol* s = lex.curr_token == tok_identifier && !name.is_error ? normal_id_lookup(name) : nullptr;
    template_instance* instance = instance_named(s);
    const bool is_set = s && (s->kind == sk_overloaded_function || s->kind == sk_function_template);
    if (!s) error_at(msg_bad_explicit_instantiation, at_);
    else if (instance) instantiate_class(*instance);
    else if (is_set) error_at(msg_ambiguous_function_instance, at_, s);
    else if (s->kind == sk_member_function || s->kind == sk_static_data_member) request(s, false);
    else error_at(msg_not_instantiable, at_, s);
  }

  void instantiate_function(token_cache tokens) {
    token_replay replay(tokens);
    function_declaration f;
    scan_function_declaration(f, false);
    free_param_ids(f.params);
    if (!f.name.is_error) instantiate_function(f);
  }

 private:
  void instantiate_function(const function_declaration& f) {
    symbol* named = named_functions(f.state, f.name);
    if (f.name.is_class_qualified && named && named->kind == sk_static_data_member) return request(named, false);
    if (declares_plain_member(f, named)) {
      if (symbol* s = member_of_type(named, f.state.declared_type)) return request(s, false);
      return error_at(msg_not_compatible_with_previous_decl, f.name.position, named);
    }
    if (!is_function_type(f.state.declared_type)) return error_at(msg_bad_explicit_instantiation, f.name.position);
    if (symbol* s = declared_instance(f)) request(s, false);
  }

  void instantiate_class(template_instance& instance) {
    const symbol* s = instance.instance_symbol;
    if (instance.is_specialized) return;
    if (is_incomplete_type(s->type)) return error_at(msg_incomplete_type_not_allowed, at_);
    if (is_elsewhere_ && instance.is_explicit) return soft(msg_extern_template_after_instantiation, s);
    instance.is_elsewhere = is_elsewhere_;
    instance.is_explicit |= !is_elsewhere_;
    instantiate_members(s->type);
  }

  void instantiate_members(const il_type* class_type) {
    const il_scope* scope = class_type->class_supplement->class_scope;
    for (il_routine* r = scope->routines; r; r = r->next)
      if (r->symbol && r->is_template_instance && !r->is_compiler_generated && !r->symbol->function_instance)
        request(r->symbol, true);
    for (il_variable* v = scope->variables; v; v = v->next)
      if (v->symbol && v->is_template_instance) request(v->symbol, true);
    for (const il_type* t = scope->types; t; t = t->next)
      if (is_class_kind(t->kind) && !t->is_template_instance && !t->is_incomplete) instantiate_members(t);
  }

  void request(symbol* s, bool with_class) {
    if (is_elsewhere_) {
      s->is_instantiated_elsewhere = true;
      return;
    }
    if (s->is_explicit_instance) soft(msg_dupl_explicit_instantiation, s);
    s->is_instantiated_elsewhere = false;
    s->is_explicit_instance = true;
    if (!with_class) templates.explicit_instances.push_back({s, at_});
    need_instance(s, at_);
  }

  void soft(message_id m, const symbol* s) { soft_error_at(m, at_, s); }

  bool is_elsewhere_;
  source_position at_;
};

} // namespace

void explicit_instantiation(token_kind first, const source_position&) {
  if (!is_namespace_kind(scopes.stack[scopes.decl_scope_index].kind)) {
    error_here(msg_explicit_instantiation_not_allowed);
    return skip_declaration();
  }
  get_token();
  instantiation_directive directive(first == tok_extern, lex.curr_token_position);
  ++stop_count(tok_semicolon);
  token_cache tokens{};
  cache_token_stream(tokens, lex.stop_tokens.back());
  if (lex.curr_token == tok_semicolon) cache_curr_token(tokens);
  terminate_token_cache(tokens);
  bool is_class;
  {
    token_replay replay(tokens);
    is_class = directive.instantiate_class();
  }
  if (!is_class) directive.instantiate_function(tokens);
  discard_token_cache(tokens);
  --stop_count(tok_semicolon);
  required_token(tok_semicolon, msg_exp_semicolon);
}

void instantiation_pragma(bool is_elsewhere, token_cache tokens) {
  instantiation_directive directive(is_elsewhere, lex.curr_token_position);
  bool is_name = true;  // alone: a class or one of its members
  for (const cached_token* t = tokens.first; t; t = t->next) is_name &= t->kind != tok_lparen;
  if (is_name) {
    token_replay replay(tokens);
    directive.instantiate_named();
  } else {
    directive.instantiate_function(tokens);
  }
  discard_token_cache(tokens);
}

} // namespace fe
