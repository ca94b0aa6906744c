// The surroundings in which an instance is read: those of its template, whatever needs the instance.
//
//     namespace N { template <class T> struct A { T x; }; }
//     void f() { int x; N::A<char> a; }              A<char> is read with x of f out of sight, inside N, T being char
//
// All that the parser knew is back at the end, also after an error.
#pragma once
#include "frontend/classes/state.h"
#include "frontend/declarations/declarator.h"
#include "frontend/operands/expr_stack.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/statement.h"
#include "frontend/templates/template_info.h"

namespace fe {

class instantiation_scope {
 public:
  instantiation_scope();
  ~instantiation_scope() noexcept(false);                  // access errors are told here, and the last one ends the run
  instantiation_scope(const instantiation_scope&) = delete;

 private:
  int32_t depth_ = scopes.scope_depth;
  int32_t outer_context_ = scopes.instantiation_context;
  names_of_instance names_ = scopes.names;
  linkage_kind file_linkage_ = scopes.stack[0].default_linkage;
  bool file_linkage_is_given_ = scopes.stack[0].linkage_is_given;
  uint32_t pattern_depth_;
  expr_stack_entry* expression_ = exprs.expr_stack_top;
  ref_entry* references_ = exprs.pending_ref_entries;
  il_object_lifetime* lifetime_;
  template_symbol_supplement* function_being_declared_;
  template_args function_args_;
  const symbol* wanted_member_;
  uint32_t empty_headers_;
  statement_state statements_;
  declarator_state declarators_;
};

// Opens the namespaces and classes around a template. The innermost class takes what is declared then.
void push_scopes_of_template(const symbol* template_symbol, text_place place = in_class);

// Binds parameters to arguments; there may be fewer, while defaults are looked for.
void push_template_arguments(const template_params& params, template_args args);
// Those of the class templates around the class, the innermost last, as a definition outside calls them.
void push_outer_arguments(const std::vector<template_params>& headers, const il_type* class_type);
std::vector<template_params> headers_here();             // whose parameters are bound right here, the innermost last
// Those of a template itself, and of the classes around it when the text stands outside.
void push_template_arguments(const template_text& text, const symbol* template_symbol, template_args args);
bool is_bound_parameter(const symbol* s);                // to an argument
const symbol* template_parameter_named(const symbol_header* header);    // the type that is bound to it; null: no parameter
// Of N in template <int N>, while no argument is known; null: it's another name, or the arguments tell the type.
il_type* type_of_unknown_constant(const symbol_header* header);
// The parameter that this template stands for here, with defaults of its own; null: it's no argument.
template_symbol_supplement* template_parameter(const symbol* bound);
bool names_parameters(const token_cache& tokens);        // of the templates whose arguments are bound
void push_own_parameters(const template_params& params); // each means itself: for a pattern

// While it lives, a template's own declaration is read.
class pattern_reading {
 public:
  explicit pattern_reading(const template_params& params);
  ~pattern_reading();
  pattern_reading(const pattern_reading&) = delete;

 private:
  int32_t depth_ = scopes.scope_depth;
};

// Errors make a substitution fail, and aren't reported.
class trial_reading {
 public:
  trial_reading();
  ~trial_reading();
  trial_reading(const trial_reading&) = delete;
  bool has_failed() const { return has_failed_; }

 private:
  bool has_failed_ = false;
  bool* outer_;
};

} // namespace fe
