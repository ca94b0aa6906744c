// Member functions: declared in their class, defined there or outside.
#pragma once
#include "frontend/declarations/decl_state.h"

namespace fe {

struct open_class;

// Declares the function, and keeps its body when one follows. True: it did, which ends the declaration.
bool declare_member_function(open_class& in, decl_parse_state& state, locator& name, declarator_params& params);

// What every member function has that no source declares: `s` stands for it.
il_routine* make_generated_member(symbol* s, il_type* type, special_function_kind kind, il_type* class_type);

bool may_be_explicit(const decl_parse_state& state, const locator& name);

// The function of an overload set, or the one function, that has these parameters; null: none.
symbol* function_with_params(symbol* s, il_type* type);

// What S::f, S::S or S::~S names, as its declaration was read; null: nothing.
symbol* named_functions(const decl_parse_state& state, const locator& name);

// From "{" or ":" on, until the outermost class ends.
void keep_function_body(open_class& in, il_routine* routine, const source_position& at, declarator_params& params);
void read_waiting_default_argument(const il_param_type& param);         // that another one needs
void keep_default_argument(il_param_type* param);        // of a function that the innermost open class declares
void read_waiting_tokens(open_class& outermost);         // behind its "}": default arguments, then bodies

// `int S::f(int x) { ... }`. True: the body was read.
bool define_member_function(decl_parse_state& state, locator& name, declarator_params& params);

} // namespace fe
