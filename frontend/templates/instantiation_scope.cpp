#include "frontend/templates/instantiation_scope.h"

#include <cassert>
#include <exception>
#include <utility>

#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/trace_line.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_type.h"
#include "frontend/il/il_state.h"
#include "frontend/il/stmt.h"
#include "frontend/names/access.h"
#include "frontend/scopes/lookup.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/templates/class_template.h"
#include "frontend/templates/outside_member.h"
#include "frontend/templates/pack.h"
#include "frontend/templates/state.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_size.h"
#include "frontend/types/type_test.h"

namespace fe {

instantiation_scope::instantiation_scope()
    : pattern_depth_(std::exchange(templates.pattern_depth, 0)), lifetime_(il.curr_object_lifetime),
      function_being_declared_(std::exchange(templates.function_being_declared, nullptr)),
      function_args_(templates.function_args), wanted_member_(std::exchange(templates.wanted_member, nullptr)),
      empty_headers_(std::exchange(templates.empty_headers, 0)) {
  exprs.expr_stack_top = nullptr;
  exprs.pending_ref_entries = nullptr;
  std::swap(statements, statements_);
  std::swap(declarators, declarators_);
  std::swap(declarators.avail_param_ids, declarators_.avail_param_ids);
  push_scope({sck_instantiation_context});
  for (scope_stack_entry* scope : {&scopes.stack[0], &scopes.top()}) { // an extern "C" function may need the instance
    scope->default_linkage = lk_cplusplus;
    scope->linkage_is_given = false;
  }
  scopes.instantiation_context = scopes.scope_depth;
  il.curr_object_lifetime = il.header.primary_scope->object_lifetime;
}

instantiation_scope::~instantiation_scope() noexcept(false) {
  exprs.expr_stack_top = expression_;                    // the expression around it is open, and ends now or later
  if (std::uncaught_exceptions()) return;                // the whole run ends here, whatever else is open
  if (!declarators.waiting_access_checks.empty()) finish_deferred_access_checks(nullptr);
  pop_reopened_scopes(depth_);
  scopes.instantiation_context = outer_context_;
  scopes.names = names_;
  scopes.stack[0].default_linkage = file_linkage_;
  scopes.stack[0].linkage_is_given = file_linkage_is_given_;
  std::swap(declarators.avail_param_ids, declarators_.avail_param_ids);
  std::swap(declarators, declarators_);
  std::swap(statements, statements_);
  exprs.pending_ref_entries = references_;
  il.curr_object_lifetime = lifetime_;
  templates.pattern_depth = pattern_depth_;
  templates.function_being_declared = function_being_declared_;
  templates.function_args = function_args_;
  templates.wanted_member = wanted_member_;
  templates.empty_headers = empty_headers_;
}

void push_scopes_of_template(const symbol* s, text_place place) {
  if (!s->is_class_member) {
    if (!s->parent_namespace) return;
    source_corresp inside{};
    inside.parent_scope = s->parent_namespace->scope;
    push_scopes_around(&inside, place);
    if (!is_traced("ns_react_on_templ_decl")) return;
    fputs("Scope stack after namespace reactivation:\n", diag.debug_output_file);
    return scope_stack_dump();
  }
  push_class_scopes(s->parent_class, place);
  scopes.decl_scope_index = scopes.scope_depth;
}

// --- Parameters ---

// template <int &R>: R is the variable itself.
static symbol* referenced_object(const il_constant& value) {
  if (value.kind != ck_address || !is_reference_type(value.type)) return nullptr;
  const bool is_variable = value.address_base_kind == abk_variable;
  if (is_variable && own_qualifiers(skip_typerefs(value.type)->pointed_type) != own_qualifiers(value.address_variable->type))
    return nullptr;                    // const int &r may not change an int
  return value.address_base_kind == abk_variable  ? value.address_variable->symbol
         : value.address_base_kind == abk_routine ? value.address_routine->symbol
                                                  : nullptr;
}

static void bind(const template_param& param, const il_template_arg* arg) {
  if (!param.name.header) return;
  locator name = param.name;
  name.symbol = nullptr;
  symbol* object = arg && param.kind == sk_constant ? referenced_object(*arg->constant) : nullptr;
  const symbol_kind kind = param.kind == sk_class_template || object ? sk_namespace_projection : param.kind;
  symbol* s = enter_symbol(kind, name, scopes.scope_depth, true);
  s->is_referenced = true;
  if (!arg) return;
  if (object) s->projected_symbol = object;
  else if (param.kind == sk_type) s->type = arg->type;
  else if (param.kind == sk_constant) s->constant = arg->constant;
  else s->projected_symbol = arg->assoc_template->symbol;
}

static void bind_pack(const template_param& param, const il_template_arg* args, const il_template_arg* end) {
  if (!param.name.header) return;
  template_param element = param;
  if (param.kind != sk_constant) {     // T alone only tells that a type begins
    il_template_arg any{};
    if (param.kind == sk_type) any.type = error_type();
    else any.assoc_template = args != end ? args->assoc_template : unknown_template(param);
    bind(param, &any);
  }
  for (uint32_t i = 0; args != end; args = args->next, ++i) {
    element.name.header = pack_element_name(param.name.header, i);
    bind(element, args);
  }
}

void push_template_arguments(const template_params& params, template_args args) {
  push_scope({sck_template_instantiation});
  scopes.top().template_params = &params;
  scopes.top().template_args = args;
  for_each_parameter(params, args, [](const template_param& param, template_args first, template_args end) {
    if (param.is_pack) bind_pack(param, first, end);
    else if (first) bind(param, first);
  });
}

const il_type* class_around(const il_type* class_type) {
  return class_type->symbol->is_class_member ? class_type->symbol->parent_class : nullptr;
}

const template_instance* instance_around(const il_type* class_type) {
  for (; class_type; class_type = class_around(class_type))
    if (const template_instance* instance = class_type->symbol->class_supplement->instance) return instance;
  return nullptr;
}

void push_outer_arguments(const std::vector<template_params>& headers, const il_type* class_type) {
  std::vector<const template_instance*> instances;
  for (const il_type* t = class_type; t && instances.size() < headers.size(); t = class_around(t))
    if (const template_instance* instance = t->symbol->class_supplement->instance) instances.push_back(instance);
  assert(instances.size() == headers.size());
  for (const template_params& params : headers) {
    push_template_arguments(params, instances.back()->source_args);
    instances.pop_back();
  }
}

std::vector<template_params> headers_here() {
  std::vector<template_params> headers;
  for (int32_t depth = scopes.scope_depth; scopes.stack[depth].template_params; --depth)
    headers.insert(headers.begin(), *scopes.stack[depth].template_params);
  return headers;
}

text_place push_headers_of(const il_type* class_type) {
  const il_type* around = class_around(class_type);
  if (!around) return in_class;
  const template_instance* instance = class_type->symbol->class_supplement->instance;
  if (!instance && class_type->is_specialization) return outside_class;  // template <> struct A<int>::B { ... };
  const std::vector<template_params>* headers =
      !instance ? headers_of_member_class(class_type->symbol) : instance->source ? &instance->source->outer_params : nullptr;
  if (!headers || headers->empty()) return in_class;
  push_outer_arguments(*headers, around);
  return outside_class;
}

static void trace_pushed_scope(const symbol* s) {
  if (!is_traced("instantiation_scope", 4)) return;
  write_trace_line("Pushed instantiation scope for: %nd\nscope stack after instantiation scope:", {s});
  scope_stack_dump();
}

void push_template_arguments(const template_text& text, const symbol* s, template_args args) {
  if (!text.outer_params.empty()) push_outer_arguments(text.outer_params, s->parent_class);
  push_template_arguments(text.params, args);
  trace_pushed_scope(s);
}

bool is_bound_parameter(const symbol* s) {
  int32_t depth = scopes.scope_depth;
  while (depth > 0 && scopes.stack[depth].number != s->scope_number) --depth;
  return depth > 0 && scopes.stack[depth].kind == sck_template_instantiation;
}

const symbol* template_parameter_named(const symbol_header* header) {
  const symbol* s = is_cplusplus() && header ? visible_symbol(header) : nullptr;
  return s && s->kind == sk_type && is_bound_parameter(s) ? s : nullptr;
}

il_type* type_of_unknown_constant(const symbol_header* header) {
  const symbol* s = is_cplusplus() && header ? visible_symbol(header) : nullptr;
  if (!s || s->kind != sk_constant || s->constant->kind != ck_error) return nullptr;
  for (int32_t depth = scopes.scope_depth; depth > scopes.instantiation_context; --depth) {
    const scope_stack_entry& scope = scopes.stack[depth];
    if (scope.number != s->scope_number || !scope.template_params) continue;
    for (const template_param& param : *scope.template_params)
      if (param.name.header == header) return param.is_pack ? nullptr : param.type;
  }
  return nullptr;
}

template_symbol_supplement* template_parameter(const symbol* bound) {
  if (bound->kind != sk_namespace_projection) return nullptr;
  for (int32_t depth = scopes.scope_depth; depth > scopes.instantiation_context; --depth) {
    const scope_stack_entry& scope = scopes.stack[depth];
    if (scope.number != bound->scope_number || !scope.template_params) continue;
    for (const template_param& param : *scope.template_params)
      if (param.kind == sk_class_template && param.name.header == bound->header) return param.own->template_supplement;
  }
  return nullptr;
}

bool names_parameters(const token_cache& tokens) {
  for (const cached_token* t = tokens.first; t; t = t->next) {
    const symbol* s = t->variant == ctv_identifier ? visible_symbol(t->locator.header) : nullptr;
    for (int32_t depth = scopes.scope_depth; s && depth > scopes.instantiation_context; --depth)
      if (scopes.stack[depth].kind == sck_template_instantiation && scopes.stack[depth].number == s->scope_number)
        return true;
  }
  return false;
}

void push_template_arguments_of(const il_type* class_type) {
  const template_instance* instance = class_type->symbol->class_supplement->instance;
  if (!instance || !instance->source) return;
  push_template_arguments(instance->source->params, instance->source_args);
  trace_pushed_scope(class_type->symbol);
}

void push_template_arguments_of(const il_routine* routine) {
  const template_instance* instance = routine->symbol->function_instance;
  if (!instance) return;
  const template_text& text = instance->of->definition;
  if (!text.outer_params.empty()) {    // a body sees the members of its class before the parameters of that one's template
    push_outer_arguments(text.outer_params, routine->symbol->parent_class);
    push_members(routine->symbol->parent_class);
  }
  push_template_arguments(text.params, instance->args);
  trace_pushed_scope(routine->symbol);
}

void push_own_parameters(const template_params& params) {
  push_scope({sck_template_declaration});
  scopes.top().template_params = &params;
  for (const template_param& param : params)
    if (param.name.header) enter_copy_of_symbol(param.own, scopes.scope_depth);
}

void repeat_template_parameters(int32_t depth) {
  int32_t below = depth;
  while (scopes.stack[below].template_params) --below;
  while (below < depth) {
    const scope_stack_entry& scope = scopes.stack[++below];
    if (scope.kind == sck_template_instantiation) push_template_arguments(*scope.template_params, scope.template_args);
    else push_own_parameters(*scope.template_params);
  }
}

// template <class... T> struct A { template <class... U> void f(B<T, U>...); };
// Beside U, which T is meant isn't known.
static void enter_unknown_element(const template_param& pack) {
  if (!pack.name.header) return;
  for (const template_param& own : *scopes.top().template_params)
    if (own.name.header == pack.name.header) return;
  symbol* s = enter_copy_of_symbol(pack.own, scopes.scope_depth);
  if (pack.kind == sk_type) {
    s->type = alloc_type(tk_template_param);
    s->type->template_param_supplement->position = kUnknownPosition;
    s->type->template_param_supplement->level = 1;
    s->type->name = pack.name.header->name;
    s->type->symbol = s;
    set_type_size(s->type);
  } else if (pack.kind == sk_class_template) {
    template_symbol_supplement& unknown = new_template(s, template_params(pack.own->template_supplement->params));
    unknown.is_stand_in = true;
    unknown.stand_in_position = kUnknownPosition;
  } else {
    s->constant = alloc_file_scope_constant(ck_template_param);
    *s->constant = *pack.own->constant;
    s->constant->tp_position = kUnknownPosition;
  }
}

pattern_reading::pattern_reading(const template_params& params) {
  ++templates.pattern_depth;
  push_own_parameters(params);
  for (int32_t depth = depth_; templates.has_packs && depth > scopes.instantiation_context; --depth)
    if (scopes.stack[depth].kind == sck_template_instantiation)
      for (const template_param& param : *scopes.stack[depth].template_params)
        if (param.is_pack) enter_unknown_element(param);
}

pattern_reading::~pattern_reading() {
  pop_reopened_scopes(depth_);
  --templates.pattern_depth;
}

trial_reading::trial_reading() : outer_(std::exchange(diag.trial_has_failed, &has_failed_)) {}
trial_reading::~trial_reading() { diag.trial_has_failed = outer_; }

} // namespace fe
