// What a program needs. A source declares far more than its kernels use: the built-in functions, what it includes,
// helpers that nobody calls. All of that leaves the IL before it is handed on.
//
//     struct A { int x; };                          unused: goes
//     static int twice(int x) { return 2 * x; }     called: stays, with its body
//     static int half(int x) { return x / 2; }      unused: goes
//     kernel void k(global int *p) { p[0] = twice(p[0]); }
#pragma once
#include "frontend/il/il_state.h"

namespace fe {

// At the end of the unit, when it has no error. Between the two, functions can still turn out not to be needed. A
// program of C++ is marked twice: what lowering makes of it needs other things.
void mark_needed_entities(il_scope* file_scope);
void remove_unneeded_entities(il_scope* file_scope);

inline bool is_marked_as_needed(const void* entry) { return prefix_of(entry).needed_by == il.marking; }

bool is_needed_by_others(const il_routine* routine);     // whatever the unit itself does with it
void undefine_routine(il_routine* routine);                    // what stays is a declaration

} // namespace fe
