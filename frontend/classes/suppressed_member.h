// What Microsoft's compiler doesn't generate for a class, and why.
//
//     struct A { const int i; };      no operator=, because of i
//     struct B { A a; };              none either, because of A
#pragma once
#include "frontend/il/type.h"

namespace fe {

// Behind the last member, before anything is generated. Using what is missing is an error of its own.
void remark_on_suppressed_members(const il_type* class_type);

// The class has no destructor, because this base or member doesn't let it call its own.
bool ends_only_by_itself(const il_type* class_type, const il_type* part, bool is_base);

} // namespace fe
