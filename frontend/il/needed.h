// What a program needs. A source declares far more than its kernels use: the built-in functions, what it includes,
// helpers that nobody calls. All of that leaves the IL before it is handed on.
//
//     struct A { int x; };                          unused: goes
//     static int twice(int x) { return 2 * x; }     called: stays, with its body
//     static int half(int x) { return x / 2; }      unused: goes
//     kernel void k(global int *p) { p[0] = twice(p[0]); }
#pragma once
#include "frontend/fe.h"

namespace fe {

// At the end of the unit, when it has no error. Between the two, functions can still turn out not to be needed.
void mark_needed_entities(il_scope* file_scope);
void remove_unneeded_entities(il_scope* file_scope);

bool is_needed_by_others(const il_routine* routine);     // whatever the unit itself does with it

} // namespace fe
