// Function templates and their instances.
#pragma once
#include "frontend/declarations/decl_state.h"
#include "frontend/operands/conversion_test.h"
#include "frontend/operands/operand.h"
#include "frontend/templates/template_info.h"

namespace fe {

// A declaration behind "template <...>", from its specifiers to its ";" or the end of its body. `outer_params` of a
// member template: those of the class template around it.
void function_template_declaration(template_params&& params, token_cache tokens,
                                   const std::vector<template_params>& outer_params = {},
                                   pending_pragma* pragmas = nullptr);

// The function that these arguments make; each parameter has one. Null: they make none.
symbol* function_instance(symbol* function_template, template_args args);

bool is_deleted(const template_symbol_supplement& of);     // template <class T> void f(T) = delete;
bool declares_function_instance();     // is its declaration being read?

// The function that a call means, or a function of this type. Null: none. `occasion`: may classes convert the arguments?
symbol* function_instance_for_call(symbol* function_template, const arg_operand_list& arguments,
                                   conversion_occasion occasion = co_initialization);
symbol* function_instance_of_type(symbol* function_template, il_type* type);
symbol* conversion_instance(symbol* function_template, il_type* type);   // operator T(), for what T is to be

// The class's own template of a set, or the one that "using" brought from a base, that takes the same. Null: none.
// Functions of namespaces differ by their results and the template's parameters, too.
symbol* same_function_template(symbol* set, const template_params& params, il_type* type, bool is_inherited);

// f<int> without a call: its one function. Null: there are several, or parameters that only a use can tell.
symbol* function_of_template_id(symbol* set);
// f<int> where no use tells more: of several templates the only one whose parameters are all given.
symbol* only_function_of_template_id(const symbol* set);

// The function that a declaration of this type means: of several templates the more specialised one's. Null: none.
// `equal` gets the templates that fit as well.
symbol* function_instance_in_set(symbol* named, il_type* type, std::vector<const symbol*>* equal = nullptr);

// With --guiding_decls `int f(int, int);` beside a template f declares what the template makes. Null: it makes none.
symbol* guided_instance(symbol* set, il_type* type, const source_position& at);

// 1: a takes less than b, -1: more, 0: neither. `count`: of the arguments that a call has, with the
// object if only one of them is a member.
int compare_function_templates(const symbol* a, const symbol* b, size_t count);
int compare_declared_templates(const symbol* a, const symbol* b);       // by their whole types, where no call is

// Reads the specifiers and the declarator of a function.
struct function_declaration {
  decl_parse_state state{};
  locator name = null_locator;
  declarator_params params{};
  const pending_pragma* pragmas = nullptr;
  bool is_definition = false;          // a body follows, or "= delete"
};
void scan_function_declaration(function_declaration& f, bool is_member);
bool is_complete(const function_declaration& f);         // nothing strange stands behind it
void check_end_of_declaration(const function_declaration& f);

void attach_instance_attributes(decl_parse_state& state, symbol* s);         // what a declaration of an instance says
void read_function_instance(il_routine* routine);        // its body
void read_function_for_errors(template_symbol_supplement& of, template_args args);       // a body that nobody calls
void keep_function_instance(il_routine* routine, function_declaration& f);   // until the class around it is complete
void define_function_instance(il_routine* routine, function_declaration& f, text_place place);     // whose body follows

} // namespace fe
