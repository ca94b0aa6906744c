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

// At the end of the unit, when it has no error.
void remove_unneeded_entities(il_scope* file_scope);

} // namespace fe
