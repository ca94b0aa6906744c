// Using-declarations in classes: what a base declares becomes a member of the class itself, with an access of its own.
//
//     struct A { void f(int); protected: int x; };
//     struct B : A { using A::x; using A::f; void f(A *); };        x is public in B, and B has two functions f
#pragma once
#include "frontend/fe.h"

namespace fe {

struct open_class;

void member_using_declaration(open_class& in);           // at "using"
bool scan_access_declaration(open_class& in);            // A::x; as "using A::x;". False: it's none

} // namespace fe
