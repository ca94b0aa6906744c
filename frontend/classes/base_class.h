// The bases of a class. Its list has a record for each object of a base that an object of the class holds, however far
// up, and each record the ways to it:
//
//     struct A { }; struct B : A { }; struct C : A, B { };        C: A, A behind B, B. The two A are ambiguous
//
// A base that brings others stands behind them.
#pragma once
#include <vector>

#include "frontend/il/entity.h"
#include "frontend/il/type.h"

namespace fe {

// From ":" to what should be the "{" of the class. struct D : A::B, A { }: a member of D may use B, so D as a whole tells
// who may be named.
struct named_base { const symbol* named; source_position at; };
std::vector<named_base> scan_base_specifiers(il_type* class_type);

// Microsoft's IUnknown and IDispatch, and structures that derive from these alone.
// A member other than a function ends it.
void recognise_com_interface(il_type* class_type);

void db_base_class_list(const il_type* class_type);      // for the debug flag "base_specifiers"
void db_base_class(const char* label, const il_base_class& base);

} // namespace fe
