// Calls of small inline functions, those of classes among them, are replaced by what the functions do, before the
// translator sees the program:
//
//     inline int square(int x) { return x * x; }
//     p[0] = square(p[1] + 1);             p[0] = (p[1] + 1) * (p[1] + 1);
//     p[0] = square(next());               p[0] = (t = next(), t * t);
//
// That saves the functions themselves, and with them their frames, copies of arguments and a pass of the optimiser.
// Larger ones are the optimiser's business: there, a call is cheaper to compile than a copy.
#pragma once
#include "frontend/fe.h"

namespace fe {

// At the end of a unit without errors, once it's known which functions are needed. A function whose calls are all
// replaced isn't needed any longer.
void expand_inline_calls(il_scope* file_scope);

} // namespace fe
