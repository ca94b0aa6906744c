// Names that using-directives bring into other scopes.
//
//     namespace N { int x; }  namespace M { using namespace N; }  namespace O { void f() { using namespace M; x; } }
//
// In f the members of M and N are found as if the file scope declared them: that is the innermost namespace around both
// f and N. So a scope further in hides them, and they are ambiguous with other names that are found there.
#pragma once
#include "frontend/scopes/member_lookup.h"

namespace fe {

void add_using_directive(il_namespace* nominated);       // in the current scope

// Do two names stand for one thing? A typedef stands for the type that it names.
bool is_same_entity(symbol* a, symbol* b);

// Does the namespace have the name, or an inline one in it? Not those that it nominates.
bool declares(const il_namespace* space, const symbol_header* name, const source_position& last = last_source_position);

// As find_namespace_member, but what the namespace doesn't declare is searched in those that it nominates.
symbol* find_in_namespace(const il_namespace* space, const symbol_header* name, const lookup_state& state);

// What a name means here, when there are using-directives at all.
symbol* find_through_directives(const symbol_header* name, const lookup_state& state);

} // namespace fe
