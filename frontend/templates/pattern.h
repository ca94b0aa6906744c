// Patterns: types in which template parameters stand for themselves.
//
//     template <class T, int N> void f(T (&)[N], typename S<T>::type);
//
//     T                       tk_template_param, tpk_position: an argument is deduced for it
//     typename S<T>::type     tk_template_param, known by its text: each instance reads it again
//     N, N + 1                ck_template_param, likewise
//
// The texts that decide whether two of them are the same have numbers in place of the parameters' names, so that a
// later declaration may call them differently.
#pragma once
#include "frontend/templates/template_info.h"
#include "frontend/types/type_walk.h"

namespace fe {

bool in_pattern();                     // is a template's own declaration being read?

bool depends_on_parameters(const token_cache& tokens);     // by the names in them

// At an expression that ends before one of these tokens, outside brackets. A constant that depends on parameters is
// read. Null: it doesn't depend on any, and nothing was read.
il_constant* scan_pattern_constant(const stop_token_set& end);
il_constant* pattern_constant(const token_cache& tokens);                // the same of an expression that was read

// At "typename", "decltype" or "typeof". Null: as above. Else the type's last token is current.
il_type* scan_pattern_type();
il_type* scan_pattern_tag();            // at "struct" or "enum": "struct A<T>::X", but not "struct A<T>"

// At a name: "A<T>::X" of "A<T>::X::*", which only an instance knows. Then "*" is current; null: as above.
il_type* scan_pattern_class_of_member();

void cache_type_tokens(token_cache& tokens);  // of "typename A<T>::x" or "decltype(...)", all but the last one

bool is_parameter_itself(const il_constant* constant);   // N, but not N + 1

// Does it depend on this parameter? `flags` of traverse_type_tree: where to look.
bool names_parameter(il_type* type, const template_param& param,
                     uint32_t flags = twf_return | twf_params | twf_this_class | twf_template_args);
bool names_parameter(const il_constant* constant, const template_param& param);
bool names_parameter(const il_template_arg& arg, const template_param& param);

// The tokens of a template argument, of its default or of a parameter's type, up to "," or ">",
// or to "=" if `before_default`.
void cache_template_argument(token_cache& tokens, bool before_default = false);

// Up to one of these tokens, outside brackets and lists of template arguments.
void cache_tokens_with_template_ids(token_cache& tokens, const stop_token_set& end);

// Does "<" open a list of arguments behind this name? `qualifier`: "::", ".", "->" or "template" in front
// of it, if one is.
bool opens_template_arguments(const cached_token* name, token_kind qualifier);

// At "<": to its ">".
void cache_template_argument_list(token_cache& tokens);

} // namespace fe
