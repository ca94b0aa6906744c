// C++ becomes C, before the translator sees the program:
//
//     struct P { int n; P(int k) : n(k) {} ~P(); int get() const { return n; } };
//     int f(P p) { return p.get(); }          int get__1PCFv(const P *this) { return this->n; }
//     int x = f(P(1));                        P t;  x = (__ct__1PFi(&t, 1), r = f__F1P(&t), __dt__1PFv(&t, 2), r);
//
// Each function body is rewritten by itself (body_lowering.h), while all types are still those of the source. Then the
// types follow, each once: references become pointers, classes structures, functions take their object as a parameter
// (types.cpp). At last everything that classes and namespaces hold moves to the file scope (promotion.cpp).
#pragma once
#include "frontend/fe.h"

namespace fe {

// At the end of a unit without errors. Only what is marked as needed is rewritten.
void lower_cplusplus(il_scope* file_scope);

} // namespace fe
