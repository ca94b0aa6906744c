// Member functions for objects in any address space of OpenCL.
//
//     struct P { int x; int get() { return x; } };
//     kernel void k(global P *g) { P p = {1}; p.get(); g->get(); }        get() for private and for global objects
//
// `this` points to one address space, so each needs a copy of the function. The declared one is for private objects and
// always read. The tokens of its body are kept, and read again for another address space when a call asks for it.
#pragma once
#include "frontend/declarations/decl_state.h"
#include "frontend/lexer/token.h"
#include "frontend/scopes/scope_stack.h"

namespace fe {

bool has_object_copies(const il_routine* routine);       // it may: false of static functions, and in plain C++

// The copy for an object with these qualifiers, perhaps the function itself.
il_routine* routine_for_object(il_routine* routine, type_qualifier_set object);
// The constructor or destructor for an object of this type, or for an array of them.
il_routine* special_routine_for(il_routine* routine, const il_type* object);

// Reads a body, which begins at the current token and ends with `tokens`, and keeps it if copies may need it.
void scan_member_function_body(il_routine* routine, const source_position& at, declarator_params& params,
                               token_cache& tokens, text_place place = in_class);

void read_waiting_copies();                              // behind each declaration: those that were asked for since

} // namespace fe
