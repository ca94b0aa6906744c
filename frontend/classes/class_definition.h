// The bodies of structures and unions.
#pragma once
#include "frontend/declarations/decl_state.h"

namespace fe {

// At the "{", or at the ":" of its bases. Reads the members, lays them out and leaves the token behind the "}" current.
// False: an error.
bool scan_class_definition(il_type* class_type, decl_parse_state& state);

// `union { int a; float b; };` outside classes: an unnamed variable, whose members are found where it stands. False:
// the specifiers are no such union.
bool declare_anonymous_union(decl_parse_state& state);

} // namespace fe
