// Programs can have several sources, and these share headers. So what a function or variable of C++ is to the linker
// follows from where it stands:
//
//     struct S { static int f(); };         known by its name everywhere
//     inline int g() { ... }                several sources may have it: one remains. Likewise instances of templates,
//     struct S { int h() { ... } };         and functions that are defined in their class
//     namespace { int i(); }                of this source alone, as is all of a class that has no name
#pragma once
#include <string>
#include "frontend/il/entry.h"

namespace fe {

void check_class_linkage(il_scope* file_scope);
// Those of a function body are as common as the function is. Only now, since a precompiled header gives its bodies late.
void share_static_variables(il_scope* body, const il_routine* routine);
bool is_type_of_one_unit(const il_type* type);         // others can't name it, though one of theirs may look the same

// What is of this source alone has the module id in its name. That follows from the first thing that the source defines
// for all: no other one of the program does so.
void name_unit(il_scope* file_scope);

// What tells a named entity from all others, in every source that declares it: "f__Fi" for int f(int). For functions
// and variables, it is the name that linkers see.
std::string linker_name(const source_corresp* entity, il_entry_kind kind);
// That name, but overloads differ though they have one external name: char *strchr(char *, int) __asm("strchr");
std::string overload_name(const il_routine* routine);
std::string qualified_name(const source_corresp* entity);              // without types: "f__1N"

}  // namespace fe
